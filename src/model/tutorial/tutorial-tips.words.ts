/*
 * Holds the texts of the hint cards and of the buttons that go with them, in each language that
 * `Language` names, and looks them up. A hint id is searched for in the list of tips, the language
 * then picks a pair of texts from the tip found, and the caller gets a flat object with title and
 * body. The button texts don't depend on the hint and come from a table by language alone. Whether
 * a hint is due or was already shown is not decided here. The texts are constants of the module,
 * so lookups need no loading and no order of calls.
 */
import type { Language } from '@/core/i18n/language';
import type { TutorialHintId } from './tutorial-preference';

/**
 * Groups the tips, which stand together in the list by context: five for `contacts`, two for
 * `calls`, two for `groups`, four for `settings`, four for `together` and two for `chat`. These
 * names are separate from the hint ids, though `together` occurs in both: as a context it has four
 * tips, while `tutorialCopy('together', 'en')` gives undefined, because no tip has that id.
 */
export type TutorialContext = 'contacts' | 'calls' | 'groups' | 'settings' | 'together' | 'chat';
/**
 * The position decides the meaning, since the labels exist for the reader alone. A missing or a
 * third text fails to compile, but a title and a body that were swapped would not, as both are
 * strings.
 */
type Texts = readonly [title: string, body: string];
/**
 * The two parts are joined with `&` because a mapped type can't declare further members of its
 * own. The mapped part demands a pair of texts for each language, so a language that is added to
 * `Language` stops this list from compiling until every tip has its translation. Likewise an `id`
 * that is missing from `tutorialIds` is refused, which keeps the tips and the stored counts on the
 * same names.
 */
type TutorialTip = { id: TutorialHintId; context: TutorialContext } & { readonly [language in Language]: Texts };

/** The hints in the order in which they are shown, each at the control that it speaks of. */
export const tutorialTips: readonly TutorialTip[] = [
  {
    id: 'invite',
    context: 'contacts',
    ru: ['Пригласи близкого', 'Нажми «+», чтобы отправить приглашение или ввести полученный код.'],
    en: ['Invite someone close', 'Tap + to send an invitation or enter a code you received.'],
    de: [
      'Lade jemanden ein',
      'Tippe auf +, um eine Einladung zu schicken oder einen Code einzugeben, den du bekommen hast.',
    ],
    fr: ['Invitez un proche', 'Touchez + pour envoyer une invitation ou saisir un code reçu.'],
    it: ['Invita una persona cara', 'Tocca + per mandare un invito o inserire un codice ricevuto.'],
  },
  {
    id: 'story',
    context: 'contacts',
    ru: ['Поделись моментом', 'Сними фото или видео: близкие смогут смотреть историю 24 часа.'],
    en: ['Share a moment', 'Take a photo or video: people close to you can watch your story for 24 hours.'],
    de: ['Teile einen Moment', 'Mach ein Foto oder Video: Deine Liebsten sehen deine Story 24 Stunden lang.'],
    fr: ['Partagez un instant', 'Prenez une photo ou une vidéo : vos proches verront votre story pendant 24 heures.'],
    it: ['Condividi un momento', 'Scatta una foto o gira un video: chi ti è vicino vedrà la tua storia per 24 ore.'],
  },
  {
    id: 'favorites',
    context: 'contacts',
    ru: ['Близкие под рукой', 'Добавь контакт в избранное, чтобы быстрее находить его и звонить.'],
    en: ['Keep your people close', 'Add a contact to favourites to find and call them faster.'],
    de: [
      'Immer griffbereit',
      'Nimm einen Kontakt in die Favoriten auf: So findest du ihn schneller und rufst schneller an.',
    ],
    fr: ['Vos proches à portée de main', 'Ajoutez un contact aux favoris pour le trouver et l’appeler plus vite.'],
    it: ['I tuoi cari a portata di mano', 'Aggiungi un contatto ai preferiti per trovarlo e chiamarlo più in fretta.'],
  },
  {
    id: 'contact',
    context: 'contacts',
    ru: ['Начни разговор', 'Имя откроет переписку, а двойное касание трубки начнёт звонок.'],
    en: ['Start a conversation', 'Tap their name to open the chat; double-tap the phone to call.'],
    de: ['Fang ein Gespräch an', 'Ein Tipp auf den Namen öffnet den Chat, ein Doppeltipp auf den Hörer ruft an.'],
    fr: ['Lancez la conversation', 'Touchez le nom pour ouvrir la discussion, ou deux fois le combiné pour appeler.'],
    it: ['Fate due chiacchiere', 'Tocca il nome per aprire la chat; tocca due volte la cornetta per chiamare.'],
  },
  {
    id: 'home-together',
    context: 'contacts',
    ru: ['Побудьте вместе', 'Здесь можно поймать общий момент, поддержать близкого или открыть сюрприз вдвоём.'],
    en: ['Spend time together', 'Find a shared moment, send some support or open a surprise together.'],
    de: ['Zeit füreinander', 'Hier teilt ihr einen Moment, macht euch Mut oder öffnet zu zweit eine Überraschung.'],
    fr: ['Un moment ensemble', 'Partagez un moment, soutenez un proche ou ouvrez une surprise à deux.'],
    it: ['Un momento insieme', 'Qui potete vivere un momento comune, sostenervi o aprire una sorpresa in due.'],
  },
  {
    id: 'history',
    context: 'calls',
    ru: ['Позвони ещё раз', 'Нажми на кнопку рядом с записью, чтобы снова позвонить этому человеку.'],
    en: ['Call again', 'Tap the button beside a call to ring that person again.'],
    de: ['Ruf noch einmal an', 'Tippe auf den Knopf neben einem Eintrag, um diese Person wieder anzurufen.'],
    fr: ['Rappelez', 'Touchez le bouton à côté d’un appel pour rappeler cette personne.'],
    it: ['Richiama', 'Tocca il pulsante accanto a una voce per richiamare quella persona.'],
  },
  {
    id: 'missed',
    context: 'calls',
    ru: ['Тебя ждали', 'Пропущенные выделены цветом, а рядом видно время звонка.'],
    en: ['Someone tried to reach you', 'Missed calls are highlighted, with the time beside them.'],
    de: ['Jemand wollte dich sprechen', 'Verpasste Anrufe sind farbig, daneben steht die Uhrzeit.'],
    fr: ['On a cherché à vous joindre', 'Les appels manqués sont en couleur, avec l’heure à côté.'],
    it: ['Qualcuno ti cercava', 'Le chiamate perse sono evidenziate, con l’ora accanto.'],
  },
  {
    id: 'create-group',
    context: 'groups',
    ru: ['Собери своих', 'Нажми «+», выбери участников и создай общий чат.'],
    en: ['Bring your people together', 'Tap +, choose participants and create a group chat.'],
    de: ['Bring deine Leute zusammen', 'Tippe auf +, wähle die Mitglieder und erstelle einen Gruppenchat.'],
    fr: ['Réunissez vos proches', 'Touchez +, choisissez les membres et créez un groupe.'],
    it: ['Riunisci i tuoi', 'Tocca +, scegli i partecipanti e crea un gruppo.'],
  },
  {
    id: 'group',
    context: 'groups',
    ru: ['Открой разговор', 'Нажми на название чата; число справа показывает непрочитанные сообщения.'],
    en: ['Join the conversation', 'Tap the chat name; the number on the right shows unread messages.'],
    de: ['Rede mit', 'Tippe auf den Namen des Chats; die Zahl rechts zeigt ungelesene Nachrichten.'],
    fr: ['Rejoignez la conversation', 'Touchez le nom du groupe ; le nombre à droite indique les messages non lus.'],
    it: ['Entra nella conversazione', 'Tocca il nome della chat; il numero a destra indica i messaggi non letti.'],
  },
  {
    id: 'themes',
    context: 'settings',
    ru: ['Твой любимый цвет', 'Выбери тему оформления — здесь же можно снова включить подсказки.'],
    en: ['Your favourite colour', 'Choose a theme — you can also replay these tips here.'],
    de: ['Deine Lieblingsfarbe', 'Wähle ein Design – hier kannst du auch diese Tipps wieder einschalten.'],
    fr: ['Votre couleur préférée', 'Choisissez un thème ; vous pouvez aussi y réactiver ces conseils.'],
    it: ['Il tuo colore preferito', 'Scegli un tema: qui puoi anche riattivare i suggerimenti.'],
  },
  {
    id: 'profile',
    context: 'settings',
    ru: ['Покажи себя', 'Выбери фото и имя, которое будут видеть другие.'],
    en: ['Be yourself', 'Choose the photo and name other people will see.'],
    de: ['Zeig dich', 'Wähle das Foto und den Namen, die andere sehen.'],
    fr: ['À votre image', 'Choisissez la photo et le nom que les autres verront.'],
    it: ['Fatti riconoscere', 'Scegli la foto e il nome che vedranno gli altri.'],
  },
  {
    id: 'security',
    context: 'settings',
    ru: ['Всё под контролем', 'Здесь можно очистить временные файлы и управлять чёрным списком.'],
    en: ['You are in control', 'Clear temporary files and manage blocked contacts here.'],
    de: ['Alles im Griff', 'Hier löschst du temporäre Dateien und verwaltest blockierte Kontakte.'],
    fr: ['Vous gardez la main', 'Supprimez ici les fichiers temporaires et gérez les contacts bloqués.'],
    it: ['Tutto sotto controllo', 'Qui puoi eliminare i file temporanei e gestire i contatti bloccati.'],
  },
  {
    id: 'sound',
    context: 'settings',
    ru: ['Как звучит Rivu', 'Выбери мелодию звонка и звуки сообщений, а громкость регулируй на телефоне.'],
    en: ['The sound of Vodudi', 'Choose call and message sounds; adjust their volume on your phone.'],
    de: ['So klingt Vodudi', 'Wähle Klingelton und Nachrichtentöne; die Lautstärke stellst du am Telefon ein.'],
    fr: ['Le son de Vodudi', 'Choisissez la sonnerie et les sons des messages ; le volume se règle sur le téléphone.'],
    it: ['Come suona Vodudi', 'Scegli la suoneria e i suoni dei messaggi; il volume si regola dal telefono.'],
  },
  {
    id: 'support',
    context: 'together',
    ru: ['Немного тепла', 'Отправь поддержку в конверте — близкий сам выберет момент, чтобы его открыть.'],
    en: ['A little warmth', 'Send support in an envelope — your person chooses when to open it.'],
    de: ['Ein wenig Wärme', 'Schick liebe Worte in einem Umschlag: Er wird geöffnet, wenn der Moment passt.'],
    fr: ['Un peu de chaleur', 'Glissez un mot de soutien dans une enveloppe : elle s’ouvrira au bon moment.'],
    it: ['Un po’ di calore', 'Manda un pensiero in una busta: chi la riceve sceglierà quando aprirla.'],
  },
  {
    id: 'joint',
    context: 'together',
    ru: ['Один сюрприз на двоих', 'Будьте онлайн вдвоём — конверт откроется после вашей общей готовности.'],
    en: ['One surprise, shared', 'Be online together — the envelope opens when you are both ready.'],
    de: ['Eine Überraschung für zwei', 'Seid beide online – der Umschlag öffnet sich, wenn ihr beide bereit seid.'],
    fr: [
      'Une surprise pour deux',
      'Soyez en ligne ensemble ; l’enveloppe s’ouvre quand vous êtes prêts tous les deux.',
    ],
    it: ['Una sorpresa per due', 'Restate online tutti e due: la busta si apre quando siete pronti.'],
  },
  {
    id: 'create-envelope',
    context: 'together',
    ru: ['Сложи важное', 'Выбери близкого, назови конверт и добавь слова, фото, видео или голос.'],
    en: ['Put something special inside', 'Choose someone, name the envelope and add words, photos, video or voice.'],
    de: [
      'Pack hinein, was zählt',
      'Wähle jemanden, gib dem Umschlag einen Namen und leg Worte, Fotos, ein Video oder deine Stimme dazu.',
    ],
    fr: [
      'Glissez-y l’essentiel',
      'Choisissez un proche, nommez l’enveloppe et ajoutez des mots, des photos, une vidéo ou votre voix.',
    ],
    it: [
      'Metti dentro ciò che conta',
      'Scegli una persona, dai un nome alla busta e aggiungi parole, foto, video o voce.',
    ],
  },
  {
    id: 'ideas',
    context: 'together',
    ru: ['С чего начать?', 'Выбери идею: её название и текст можно изменить перед отправкой.'],
    en: ['Where to begin?', 'Choose an idea: you can edit its title and text before sending.'],
    de: ['Womit anfangen?', 'Wähle eine Idee: Titel und Text kannst du vor dem Senden ändern.'],
    fr: ['Par où commencer ?', 'Choisissez une idée : son titre et son texte se modifient avant l’envoi.'],
    it: ['Da dove iniziare?', 'Scegli un’idea: puoi cambiare titolo e testo prima di inviarla.'],
  },
  {
    id: 'reel',
    context: 'chat',
    ru: ['Живой момент', 'Нажми на кружок, чтобы записать и отправить круглое видео.'],
    en: ['A living moment', 'Tap the circle to record and send a round video.'],
    de: ['Mitten im Leben', 'Tippe auf den Kreis, um ein rundes Video aufzunehmen und zu senden.'],
    fr: ['Sur le vif', 'Touchez le cercle pour filmer et envoyer une vidéo ronde.'],
    it: ['Preso al volo', 'Tocca il cerchio per registrare e inviare un video rotondo.'],
  },
  {
    id: 'chat-actions',
    context: 'chat',
    ru: ['Больше, чем слова', 'Нажми «+», чтобы добавить фото и видео или открыть «Вместе».'],
    en: ['More than words', 'Tap + to add photos and videos or open Together.'],
    de: ['Mehr als Worte', 'Tippe auf +, um Fotos und Videos hinzuzufügen oder „Zusammen“ zu öffnen.'],
    fr: ['Plus que des mots', 'Touchez + pour ajouter des photos et des vidéos ou ouvrir « Ensemble ».'],
    it: ['Più che parole', 'Tocca + per aggiungere foto e video o aprire «Insieme».'],
  },
];

/** The hint in one language; undefined for an id that has none. */
export function tutorialCopy(
  id: string,
  language: Language,
): { id: TutorialHintId; context: TutorialContext; title: string; body: string } | undefined {
  // Takes the first match from the start of the list, so an id has to occur once: a second tip
  // with the same id could never be found. The compiler checks that each id is a known one, not
  // that it is unique. Since `id` is a plain string here, a caller may ask for a name that it
  // hasn't checked.
  const tip = tutorialTips.find(known => known.id === id);
  // A valid hint id isn't enough to get past this. Six of the ids in `tutorialIds` have no tip:
  // `match`, `left`, `right`, `hold`, `call` and `together`. For `match`, `validTutorialHint` says
  // true and this still returns undefined, so callers have to handle undefined even after that
  // check.
  if (!tip) return undefined;
  // For `missed` and `en` this gives the title 'Someone tried to reach you' and the body about
  // highlighted calls. There is no fallback to another language, because the type of a tip
  // guarantees a pair for each one. A value from outside `Language`, forced in by a cast, would
  // find undefined here and the destructuring would throw, so a language that comes from stored or
  // system data has to be checked before the call.
  const [title, body] = tip[language];
  // `tip.id` is the same string as the argument, but it has the type `TutorialHintId`, so the
  // result needs no cast. Each call builds a new object: two results for the same hint are equal
  // in content but not identical, which matters where they are compared by reference. Changing a
  // result leaves the list as it is.
  return { id: tip.id, context: tip.context, title, body };
}

/**
 * Typed by `Record`, so a language without its three labels fails to compile, as does a label that
 * is missing in one language. A new label therefore has to be written in all five entries at once.
 * The labels are the same for all hints, which is why they stand apart from the tips.
 */
const controls: Readonly<Record<Language, { next: string; done: string; close: string }>> = {
  ru: { next: 'Дальше', done: 'Понятно', close: 'Закрыть подсказки' },
  en: { next: 'Next', done: 'Got it', close: 'Close tips' },
  de: { next: 'Weiter', done: 'Verstanden', close: 'Tipps schließen' },
  fr: { next: 'Suivant', done: 'Compris', close: 'Fermer les conseils' },
  it: { next: 'Avanti', done: 'Capito', close: 'Chiudi suggerimenti' },
};

/**
 * Unlike `tutorialCopy` this has no undefined result to handle, since the table has an entry for
 * each `Language`. It gives back the entry itself and not a copy: repeated calls with one language
 * return the identical object, and whoever wrote to it would change the labels for all later
 * callers.
 */
export function tutorialControls(language: Language) {
  return controls[language];
}
