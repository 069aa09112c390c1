import { t } from '@/core/i18n/language';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import { beginTool } from './begin-tool';
import { TogetherToolsDeck } from './deck';
import { TogetherToolsSheet } from './tools-sheet';

/** Lists what can be done in the chat besides talking. */
export const useToolsMenu: ChatTool<'menu'> = ({ chat, opened, open, close }) => ({
  composerRows: [{ title: t('Полезное вместе'), icon: 'heart', run: () => open(useToolsMenu, 'menu') }],
  window: opened && (
    <TogetherToolsSheet title={t('Полезное вместе')} onClose={close}>
      <TogetherToolsDeck groupOnlyAvailable={chat?.summary !== undefined} onOpen={tool => beginTool(open, tool)} />
    </TogetherToolsSheet>
  ),
});
