/*
 * Lists the topics of the help as rows and opens the article of the one that is pressed. A single
 * id in the state links the two: it marks the row as expanded and picks the topic for
 * `HelpArticle`, and closing the article clears it.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { Row, RowGroup } from '@/screens/settings/hub/settings-row';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { HelpArticle } from './article';
import { CallDiagnosticsPanel } from './diagnostics/diagnostics-panel';
import { helpCopy } from './texts/help-copy';
import { helpTopics } from './topic-list';

/** What people can read about, and what the device has noted of their calls. */
export function HelpTopics() {
  // Undefined means that no article is open. The id is kept and not the topic, so the article gets
  // its topic from the list of the current render.
  const [openId, setOpenId] = useState<string>();
  const topics = helpTopics();
  // `HelpArticle` is rendered even while nothing is open: no topic has an undefined id, so `find`
  // then gives undefined as its `topic`.
  return (
    <>
      <SectionText style={g.small}>{t(helpCopy.intro)}</SectionText>
      <RowGroup>
        {topics.map(({ id, title, icon }) => (
          <Row key={id} title={t(title)} icon={icon} isExpanded={id === openId} onPress={() => setOpenId(id)} />
        ))}
      </RowGroup>
      <CallDiagnosticsPanel />
      <HelpArticle topic={topics.find(({ id }) => id === openId)} onClose={() => setOpenId(undefined)} />
    </>
  );
}
