/*
 * Builds the list of help topics, each with an id, a title, an icon and its paragraphs. helpTopics
 * makes a fresh array on every call and takes nearly all of its text from helpCopy. One paragraph
 * of the messages topic depends on documentWay, which the platform supplies.
 */
import { documentWay } from '@/platform/document-way';
import type { IconName } from '@/ui/kit/icons/icon';
import { helpCopy, passwordHelp } from './texts/help-copy';

export type HelpTopic = {
  /** Its steps are found by it, too. */
  id: string;
  /** Texts are in Russian. */
  title: string;
  /**
   * Topics share icons: 'people' stands for contacts, groups, profile and location alike, so only
   * the id tells topics apart.
   */
  icon: IconName;
  /** None where the documents of the account stand in their place. */
  paragraphs: readonly string[];
};

/**
 * Keyed by the values of documentWay, so a new value there needs an entry here. With 'none', for
 * example, documentsNone becomes the second paragraph of the messages topic, right after
 * messages1.
 */
const documents = {
  share: helpCopy.documentsShare,
  'all-files': helpCopy.documentsAllFiles,
  none: helpCopy.documentsNone,
};

/** What people can read about, in the order in which it is offered. */
export function helpTopics(): HelpTopic[] {
  const copy = helpCopy;
  // The ids messages, voice and unread are also keys of chatSteps, groups and calls are keys of
  // peopleSteps, and platformStepDetails names notifications. An id is a plain string here, so the
  // compiler will not report one that is renamed on this side alone.
  return [
    topic('registration', copy.registerTitle, 'shield', [copy.register1, copy.register2, copy.register3]),
    topic('contacts', copy.contactsTitle, 'people', [copy.contacts1, copy.contacts2, copy.contacts3]),
    topic('messages', copy.messagesTitle, 'chat', [
      copy.messages1,
      documents[documentWay],
      copy.messages2,
      copy.messages3,
    ]),
    topic('voice', copy.voiceTitle, 'mic', [copy.voice1, copy.voice2, copy.voice3]),
    topic('unread', copy.unreadTitle, 'chat', [copy.unread1, copy.unread3]),
    topic('groups', copy.groupsTitle, 'people', [copy.groups1, copy.groups2, copy.groups3, copy.groups4]),
    topic('calls', copy.callsTitle, 'phone', [copy.calls1, copy.calls3, copy.calls4, copy.calls5]),
    topic('notifications', copy.notificationsTitle, 'speaker', [
      copy.notifications1,
      copy.notifications2,
      copy.notifications3,
    ]),
    topic('together', copy.togetherTitle, 'diamond', [
      copy.together2,
      copy.together3,
      copy.together4,
      copy.together5,
      copy.together6,
      copy.together7,
    ]),
    topic('stories', copy.storiesTitle, 'photo', [copy.stories1, copy.stories2, copy.stories3]),
    topic('reels', copy.reelsTitle, 'reel', [copy.reels1, copy.reels2]),
    topic('profile', copy.profileTitle, 'people', [copy.profile1, copy.profile2]),
    topic('appearance', copy.appearanceTitle, 'photo', [copy.appearance1, copy.appearance2]),
    topic('location', copy.locationTitle, 'people', [copy.locationNative, copy.location2]),
    topic('data', copy.dataTitle, 'shield', [copy.data1, copy.dataRestore, copy.data2]),
    topic('password', 'Забыли пароль?', 'shield', passwordHelp),
    topic('issues', copy.issuesTitle, 'chat', [copy.issues1, copy.issues2, copy.issues3]),
    topic('legal', 'Пользовательские соглашения', 'shield', []),
  ];
}

/**
 * A const arrow function exists only once the module has run this far. helpTopics may use it
 * because it is called later; calling helpTopics from code above this line while the module loads
 * would throw.
 */
const topic = (id: string, title: string, icon: IconName, paragraphs: readonly string[]): HelpTopic => ({
  id,
  title,
  icon,
  paragraphs,
});
