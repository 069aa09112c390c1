import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { surprisePresentation } from '@/model/activities/experiment/surprise';
import type { ToolEntry } from '@/model/activities/packet-text';
import { SectionText } from '@/ui/kit/text/section-text';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import type { TogetherSource } from '../recipients/sources';
import { TogetherExperimentHistory } from '../surprise/experiment-panel';

type PastSurprisesProps = {
  sources: readonly TogetherSource[];
  enabled: boolean;
  onOpen: (source: TogetherSource, root: ToolEntry) => void;
};

/** All surprises that the user has had part in, chat by chat. */
export function PastSurprises({ sources, enabled, onOpen }: PastSurprisesProps) {
  useLanguage();
  const chats = sources
    .map(source => {
      const { chat, participants } = source;
      const entries = chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
      return { source, entries, hasSurprises: surprisePresentation(entries, participants).roots.size > 0 };
    })
    .filter(({ hasSurprises }) => hasSurprises);
  if (!chats.length) {
    return (
      <SectionText style={{ color: warmTogetherPalette().muted }}>
        {t('Начните с маленького настоящего дела.')}
      </SectionText>
    );
  }
  return chats.map(({ source, entries }) => (
    <TogetherExperimentHistory
      key={source.id}
      tool="surprise"
      chat={source.chat}
      entries={entries}
      participants={source.participants}
      contextName={source.name}
      enabled={enabled}
      onHistoryOpen={root => onOpen(source, root)}
    />
  ));
}
