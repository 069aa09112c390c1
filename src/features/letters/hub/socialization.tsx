/*
 * Shows the window of letters while the social runtime says that it is visible. Hub keeps the
 * current page and works out from it whether a tool, a mailbox or neither fills the sheet's
 * screen; with neither, the sheet's own body shows the home page or says that the envelope is
 * deleted. Tools and mailboxes share backRef, where they leave their own step back, and return
 * home through onBack.
 */
import { type ReactNode, useRef, useState } from 'react';
import { isOneOf } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { closeSocial, type SocialRuntimeState } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { socialLetterRef } from '@/model/letters/social-letter';
import { InsetsProvider } from '@/platform/window-frame';
import { useHub } from '@/screens/shell/messenger-context';
import { TogetherBrandHeader } from '@/ui/kit/brand/brand-footer';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { TogetherToolsHostSheet } from '@/ui/kit/windows/tool-sheet';
import type { DeckTool } from '../../together/tools/deck';
import { EnvelopeCelebration, justOpened } from '../celebration/envelope-celebration';
import type { EnvelopeMode } from '../looks/look-list';
import { HomePage } from './home-page';
import { mailboxes } from './mailboxes';
import { ToolPage, useToolBarStyle } from './tool-page';

type Selection = Pick<SocialRuntimeState, 'selectedLetter' | 'selectedSection'>;

/** The window of letters, and of all else that people do together. */
export function Socialization() {
  const { visible, visit, ...selection } = useSocialRuntime(({ visible, visit, selectedLetter, selectedSection }) => ({
    visible,
    visit,
    selectedLetter,
    selectedSection,
  }));
  if (!visible) return null;
  // The key makes a new Hub for each visit. Its first page is read from the selection only when it
  // mounts, so without the key a new selection would leave an open window on its old page.
  return (
    <SectionTypography enabled scale={1.14}>
      <Hub key={visit} {...selection} />
    </SectionTypography>
  );
}

/**
 * "letter" stands for the selected letter, whose mailbox is known only once that letter is found
 * in the list.
 */
type Page = 'home' | 'letter' | EnvelopeMode | DeckTool;

function Hub({ selectedLetter, selectedSection }: Selection) {
  // A selected letter goes before a selected section, and home comes last.
  const [page, setPage] = useState<Page>(selectedLetter ? 'letter' : (selectedSection ?? 'home'));
  const toHome = () => setPage('home');
  const selectedMode = useSocialRuntime(
    ({ letters }) => letters.find(letter => socialLetterRef(letter) === selectedLetter)?.mode,
  );
  // The mailbox stays when its letter goes: somebody may be writing there.
  const [letterMode, setLetterMode] = useState(selectedMode);
  // Setting state while rendering makes React render again at once. It happens at most once, as
  // letterMode is set from then on, and it lets a letter that arrives after the window was opened
  // still find its mailbox.
  if (selectedMode && !letterMode) setLetterMode(selectedMode);
  const hub = useHub(hub => hub);
  const backRef = useRef<(() => void) | null>(null);

  const tool = isOneOf<DeckTool>(page, ['point', 'surprise', 'challenge']) ? page : undefined;
  // A hook can't be skipped, so "point" stands in when there is no tool; the result is used only
  // when there is one.
  const barStyle = useToolBarStyle(tool ?? 'point');
  // For example, the page "together" gives that mailbox, "letter" gives the one in letterMode, and
  // "home" gives none.
  const mode = page === 'letter' ? letterMode : isOneOf<EnvelopeMode>(page, ['support', 'together']) ? page : undefined;
  const Mailbox = mode && mailboxes[mode];
  const own = { onBack: toHome, backRef };
  let content: ReactNode;
  if (tool) {
    // The order matters: the window closes first, and then the chat is shown.
    const leaveFor = (showChat: () => void) => {
      closeSocial();
      showChat();
    };
    content = <ToolPage {...own} tool={tool} onExitToChat={leaveFor} />;
  } else if (Mailbox && hub) {
    // A mailbox opened from the home page begins without a letter, even if one was selected for
    // this visit. The key below is the public key, so another account gets a new mailbox: a
    // mailbox relies on its hub staying the same.
    const letter = page === 'letter' ? selectedLetter : undefined;
    content = (
      <InsetsProvider>
        <Mailbox {...own} key={hub.publicKey} hub={hub} initialLetter={letter} />
      </InsetsProvider>
    );
  }

  const isHome = page === 'home';
  return (
    <TogetherToolsHostSheet
      full
      social
      title={t(isHome ? 'Вместе' : 'Ваш конверт')}
      subtitle={t(isHome ? 'RUVI · НА СВЯЗИ' : 'RUVI · БЛИЖЕ')}
      mark={isHome ? '✧' : '◇'}
      resetKey={page}
      onBack={isHome ? undefined : toHome}
      onClose={closeSocial}
      screen={
        content
          ? {
              content: (
                <>
                  {content}
                  <LatestOpening />
                </>
              ),
              // The ref is read at the moment of the press, so the latest step back counts; if
              // none is set, it leads home.
              onBack: () => (backRef.current ?? toHome)(),
              // A mailbox says by itself what is to lie over it.
              edgeToEdgeBarStyle: tool ? barStyle : 'dark-content',
            }
          : undefined
      }
    >
      {isHome ? <HomePage onOpen={setPage} /> : <SectionText style={g.body}>{t('Этот конверт удалён.')}</SectionText>}
      <Connection />
      <TogetherBrandHeader />
    </TogetherToolsHostSheet>
  );
}

/**
 * Lies beside the tool or mailbox within the screen, so it isn't drawn on the home page. The time
 * is read whenever the selector runs.
 */
function LatestOpening() {
  const event = useSocialRuntime(({ letters }) => justOpened(letters, sharedTime()));
  return <EnvelopeCelebration event={event} surface="letter" />;
}

/** What keeps the letters from being up to date. */
function Connection() {
  // The two are independent: an error and the wait for a connection can show together.
  const { online, error } = useSocialRuntime(({ online, error }) => ({ online, error }));
  return (
    <>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
      {!online && (
        <SectionText style={g.small}>
          {t('Ждём подключения к серверу. Сохранённые конверты остаются доступны.')}
        </SectionText>
      )}
    </>
  );
}
