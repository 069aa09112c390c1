/*
 * Describes what people can do in the app as a table of actions with three steps each, where a
 * step names its picture, its place in the sequence, the gesture and two texts. `step` puts the
 * five values into an object and `same` fills the five languages from one string, so the whole
 * table is built when the module loads and needs no lookup. A second, separate list has room for
 * details that differ by platform. Whoever imports the table should mind the path, because
 * action-steps.ts exports a constant of the same name, and `helpActionSteps` reads that one.
 */
import { type FiveTexts, type HelpActionStep, step } from './action-step';

/**
 * Fills all five places of the tuple with one string: `same('x')` gives `['x', 'x', 'x', 'x',
 * 'x']`, so whichever language is picked, the words are the same. A text that is to differ by
 * language has to be written out as five strings in the order Russian, English, German, French,
 * Italian. The return type makes the compiler reject a tuple with more or fewer places.
 */
const same = (text: string): FiveTexts => [text, text, text, text, text];

/**
 * Each action has the phases 1, 2 and 3 in this order. The types allow only these numbers but do
 * not check that all three are there, so a missing or doubled phase compiles. The scene is chosen
 * for each step and need not match the key: `data` shows `backup`, `notifications` shows `sound`,
 * and `messages` goes from `compose` to `menu` and back. The gesture `none` marks steps without a
 * movement, such as keeping the recovery key. Titles repeat the beginning of their details as
 * separate strings, so a detail that begins differently needs a new title too.
 */
export const helpActionCatalogue: { readonly [action: string]: readonly HelpActionStep<FiveTexts>[] } = {
  registration: [
    step(
      'profile',
      1,
      'tap',
      same('the account details: name, login, e-'),
      same('the account details: name, login, e-mail, phone and a password of at least 12 characters'),
    ),
    step(
      'password',
      2,
      'tap',
      same('reading the terms and confirming the'),
      same('reading the terms and confirming the e-mail with the 6-digit code from the mail'),
    ),
    step(
      'password',
      3,
      'none',
      same('keeping the recovery key apart from'),
      same('keeping the recovery key apart from the mail, confirming that it is saved and finishing the registration'),
    ),
  ],
  contacts: [
    step(
      'invite',
      1,
      'tap',
      same('opening the invitation from the plus'),
      same('opening the invitation from the plus menu of the home screen'),
    ),
    step(
      'invite',
      2,
      'tap',
      same('sending the app link and then, separ'),
      same('sending the app link and then, separately, the invitation code'),
    ),
    step(
      'invite',
      3,
      'tap',
      same('the recipient entering the code from'),
      same('the recipient entering the code from the plus menu, checking code and name and adding the contact'),
    ),
  ],
  messages: [
    step(
      'compose',
      1,
      'tap',
      same('typing, and the plus button for phot'),
      same('typing, and the plus button for photos, videos and files'),
    ),
    step(
      'menu',
      2,
      'hold',
      same('replying by holding a message and ch'),
      same('replying by holding a message and choosing reply (the quote shows above the input field)'),
    ),
    step(
      'compose',
      3,
      'tap',
      same('checking attachment and caption and'),
      same('checking attachment and caption and sending with the arrow into the open chat'),
    ),
  ],
  voice: [
    step(
      'voice',
      1,
      'hold',
      same('holding the microphone, with wave an'),
      same('holding the microphone, with wave and timer running; releasing over the button pauses'),
    ),
    step(
      'voice',
      2,
      'swipe',
      same('sliding off the microphone to go on'),
      same('sliding off the microphone to go on recording without holding; a tap on the microphone pauses'),
    ),
    step(
      'voice',
      3,
      'tap',
      same('holding the microphone to resume aft'),
      same('holding the microphone to resume after a pause; the arrow sends, the cross discards the draft'),
    ),
  ],
  unread: [
    step(
      'unread',
      1,
      'tap',
      same('where unread marks show: at the cont'),
      same('where unread marks show: at the contact for personal chats, on the group chats tab for groups'),
    ),
    step(
      'unread',
      2,
      'tap',
      same('the counter on the calls tab for mis'),
      same('the counter on the calls tab for missed calls'),
    ),
    step(
      'unread',
      3,
      'swipe',
      same('opening the chat and scrolling to th'),
      same(
        'opening the chat and scrolling to the new messages; every language but Russian adds that voice messages need not be played to clea',
      ),
    ),
  ],
  groups: [
    step(
      'group',
      1,
      'tap',
      same('creating a group from the group chat'),
      same('creating a group from the group chats tab with a name and contacts'),
    ),
    step(
      'group',
      2,
      'tap',
      same('the group card, opened by tapping th'),
      same(
        'the group card, opened by tapping the chat name: members and online state, and pending invitations for administrators',
      ),
    ),
    step(
      'group',
      3,
      'tap',
      same('tapping a reaction under a message t'),
      same('tapping a reaction under a message to see who set it'),
    ),
  ],
  calls: [
    step(
      'call',
      1,
      'tap',
      same('starting an audio call with the phon'),
      same(
        'starting an audio call with the phone icon or a video call with the camera icon in a personal chat, and allowing access',
      ),
    ),
    step(
      'call',
      2,
      'tap',
      same('hiding and showing the call controls'),
      same('hiding and showing the call controls by tapping an empty part of the video'),
    ),
    step(
      'call',
      3,
      'tap',
      same('minimising the call to a small in-ap'),
      same('minimising the call to a small in-app view of the peer’s video, and returning by tapping it'),
    ),
  ],
  notifications: [
    step(
      'sound',
      1,
      'tap',
      same('the settings section for sound and c'),
      same('the settings section for sound and calls'),
    ),
    step(
      'sound',
      2,
      'tap',
      same('choosing call and message tones and'),
      same('choosing call and message tones and checking the master sound switch'),
    ),
    step(
      'sound',
      3,
      'tap',
      same('checking the system permission, the'),
      same(
        'checking the system permission, the volume and do-not-disturb (replaced on this client; see the platform table)',
      ),
    ),
  ],
  together: [
    step(
      'envelope',
      1,
      'tap',
      same('choosing one of the two envelope kin'),
      same('choosing one of the two envelope kinds in Together (open when needed, open together)'),
    ),
    step(
      'envelope',
      2,
      'tap',
      same('choosing a recipient, adding title,'),
      same('choosing a recipient, adding title, text or attachments and sending the envelope'),
    ),
    step(
      'envelope',
      3,
      'tap',
      same('the recipient tapping the envelope i'),
      same(
        'the recipient tapping the envelope in the chat; to open together, both sides choose ready-to-open while online',
      ),
    ),
  ],
  stories: [
    step(
      'camera',
      1,
      'tap',
      same('starting a story from the picture in'),
      same('starting a story from the picture in the green circle on the home screen: photo, video or gallery'),
    ),
    step(
      'camera',
      2,
      'tap',
      same('checking and publishing with the plu'),
      same('checking and publishing with the plus button; personal contacts see the story for 24 hours'),
    ),
    step(
      'camera',
      3,
      'swipe',
      same('opening one’s own stories from the h'),
      same(
        'opening one’s own stories from the home screen and a contact’s from the photo in the contact card, and swiping sideways',
      ),
    ),
  ],
  reels: [
    step(
      'camera',
      1,
      'tap',
      same('the circle with the red arc beside t'),
      same('the circle with the red arc beside the microphone in a chat'),
    ),
    step(
      'camera',
      2,
      'tap',
      same('recording, stopping, reviewing and r'),
      same('recording, stopping, reviewing and recording again if needed'),
    ),
    step(
      'camera',
      3,
      'tap',
      same('sending the round video into the cho'),
      same('sending the round video into the chosen chat, not into the stories'),
    ),
  ],
  profile: [
    step(
      'profile',
      1,
      'tap',
      same('the settings section for profile and'),
      same('the settings section for profile and account: name, photo, cover and status'),
    ),
    step(
      'profile',
      2,
      'swipe',
      same('choosing a photo, moving the wanted'),
      same('choosing a photo, moving the wanted area into place and setting the zoom'),
    ),
    step(
      'profile',
      3,
      'tap',
      same('confirming the photo; name and cover'),
      same('confirming the photo; name and cover are saved in their own cards'),
    ),
  ],
  appearance: [
    step('theme', 1, 'tap', same('choosing a theme in the settings'), same('choosing a theme in the settings')),
    step(
      'theme',
      2,
      'tap',
      same('the chat aura, which changes the mes'),
      same('the chat aura, which changes the message bubbles and goes with the theme'),
    ),
    step(
      'theme',
      3,
      'tap',
      same('choosing the chat wallpaper separate'),
      same('choosing the chat wallpaper separately and opening a chat to see it'),
    ),
  ],
  location: [
    step(
      'location',
      1,
      'tap',
      same('the location item of the plus menu i'),
      same('the location item of the plus menu in a personal chat'),
    ),
    step(
      'location',
      2,
      'tap',
      same('allowing location access, choosing t'),
      same('allowing location access, choosing the sharing duration and checking which chat is open'),
    ),
    step(
      'location',
      3,
      'tap',
      same('stopping early with the button on th'),
      same('stopping early with the button on the location card'),
    ),
  ],
  data: [
    step(
      'backup',
      1,
      'tap',
      same('the backup item of the advanced sett'),
      same('the backup item of the advanced settings'),
    ),
    step(
      'backup',
      2,
      'tap',
      same('setting a separate password and savi'),
      same('setting a separate password and saving the ".roda" backup file, its password kept apart'),
    ),
    step(
      'backup',
      3,
      'tap',
      same('choosing file and password in an emp'),
      same(
        'choosing file and password in an empty profile, checking the copy, restoring the profile and checking the history',
      ),
    ),
  ],
  password: [
    step(
      'password',
      1,
      'tap',
      same('on a new device, sign-in and then fo'),
      same(
        'on a new device, sign-in and then forgotten password; the recovery must have been set up and its key saved',
      ),
    ),
    step(
      'password',
      2,
      'tap',
      same('entering the registration e-mail and'),
      same('entering the registration e-mail and accepting the code from the mail'),
    ),
    step(
      'password',
      3,
      'tap',
      same('entering the saved recovery key and'),
      same('entering the saved recovery key and a new password of at least 12 characters, and saving it'),
    ),
  ],
  issues: [
    step(
      'support',
      1,
      'none',
      same('checking the server status and the i'),
      same('checking the server status and the internet connection, and noting the exact error text'),
    ),
    step(
      'support',
      2,
      'tap',
      same('retrying the send at the message onc'),
      same('retrying the send at the message once connected, without deleting the profile'),
    ),
    step(
      'support',
      3,
      'tap',
      same('writing to support with version, dev'),
      same(
        'writing to support with version, device model, error and the steps before it, never with passwords or keys',
      ),
    ),
  ],
  legal: [
    step(
      'legal',
      1,
      'tap',
      same('choosing the applicable region in th'),
      same(
        'choosing the applicable region in the agreements help; the interface language does not decide the applicable law',
      ),
    ),
    step(
      'legal',
      2,
      'tap',
      same('opening a document by its title, wit'),
      same('opening a document by its title, with its edition shown beside it'),
    ),
    step(
      'legal',
      3,
      'swipe',
      same('scrolling the document; closing it r'),
      same('scrolling the document; closing it returns to help and changes nothing in the account'),
    ),
  ],
};

/**
 * A row would replace the detail of one step on one platform, found by action, phase and platform
 * together; it has no title, so that of the step would remain. With no rows, a search finds
 * nothing and the details of the catalogue stand. `phase` is any number here, wider than the 1, 2
 * or 3 of a step: a row for phase 4 would compile and match no step. The key is called `action`,
 * whereas the rows that `helpActionSteps` searches call it `topic`, so rows cannot be moved
 * between the two lists as they are.
 */
export const platformStepDetails: readonly { action: string; phase: number; platform: string; detail: FiveTexts }[] =
  [];
