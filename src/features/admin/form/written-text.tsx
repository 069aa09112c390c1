import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

const MOST_LINES = 20;

/** What somebody has written to administrators. With a thousand empty lines it would hide what stands below it. */
export function WrittenText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  const lines = text.split('\n');
  const isCut = !isWhole && lines.length > MOST_LINES;
  return (
    <>
      <SectionText selectable style={g.body}>
        {isCut ? lines.slice(0, MOST_LINES).join('\n').trimEnd() : text}
      </SectionText>
      {isCut && (
        <Button compact secondary onPress={() => setWhole(true)}>
          {t('Показать ещё')}
        </Button>
      )}
    </>
  );
}
