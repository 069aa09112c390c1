/*
 * Holds the words for the two setup questions that Android puts to people: calls over the whole
 * screen, and the number on the app's icon. Each question has a table with one set of texts per
 * language, and a small function picks the set for the language it is given. The hooks in
 * setup-prompts.ts call these functions when a question is about to be asked and hand the whole
 * set to the native module, so nothing here is drawn by the app's own screens.
 */
import type { Language } from '@/core/i18n/language';
import type { SetupPromptTexts } from '@/native/android-runtime';

/**
 * Maps over the language type, so a language added there fails to compile until both tables have
 * texts for it. That is why the lookups below need no fallback.
 */
type Texts = { readonly [language in Language]: SetupPromptTexts };

/**
 * The message says why the question comes and what to do, including the way back to the app. The
 * error names the path through the settings by hand, for a phone on which the button can't open
 * the page. Keep both in step when the steps change. The strings are complete as they stand: they
 * have no places such as {0} to be filled in.
 */
const fullScreen: Texts = {
  ru: {
    title: 'Входящие звонки на весь экран',
    message:
      'Полноэкранные уведомления для Rivu сейчас отключены. Чтобы входящий звонок открывался на весь экран при блокировке телефона, откройте настройки, включите разрешение для Rivu и вернитесь в приложение.',
    allow: 'Открыть настройки',
    later: 'Позже',
    error: 'Не удалось открыть разрешение. Откройте Настройки → Звук, звонки → Настроить экран входящего звонка.',
  },
  en: {
    title: 'Full-screen incoming calls',
    message:
      'Full-screen notifications for Vodudi are currently off. To show incoming calls full screen when your phone is locked, open settings, enable the permission for Vodudi, then return to the app.',
    allow: 'Open settings',
    later: 'Later',
    error: 'Could not open the permission. Go to Settings → Sound, calls → Set up the incoming call screen.',
  },
  de: {
    title: 'Eingehende Anrufe im Vollbild',
    message:
      'Vollbild-Benachrichtigungen für Vodudi sind derzeit deaktiviert. Damit eingehende Anrufe bei gesperrtem Telefon im Vollbild erscheinen, öffne die Einstellungen, aktiviere die Berechtigung für Vodudi und kehre zur App zurück.',
    allow: 'Einstellungen öffnen',
    later: 'Später',
    error:
      'Die Berechtigung konnte nicht geöffnet werden. Öffne Einstellungen → Ton, Anrufe → Bildschirm für eingehende Anrufe einrichten.',
  },
  fr: {
    title: 'Appels entrants en plein écran',
    message:
      'Les notifications plein écran de Vodudi sont actuellement désactivées. Pour afficher les appels entrants en plein écran lorsque le téléphone est verrouillé, ouvrez les paramètres, activez cette autorisation pour Vodudi, puis revenez dans l’application.',
    allow: 'Ouvrir les paramètres',
    later: 'Plus tard',
    error:
      'Impossible d’ouvrir l’autorisation. Ouvrez Paramètres → Son, appels → Configurer l’écran des appels entrants.',
  },
  it: {
    title: 'Chiamate in arrivo a schermo intero',
    message:
      'Le notifiche a schermo intero di Vodudi sono attualmente disattivate. Per mostrare le chiamate in arrivo a schermo intero quando il telefono è bloccato, apri le impostazioni, attiva l’autorizzazione per Vodudi e torna nell’app.',
    allow: 'Apri impostazioni',
    later: 'Più tardi',
    error:
      'Impossibile aprire l’autorizzazione. Vai a Impostazioni → Suoni, chiamate → Configura la schermata delle chiamate in arrivo.',
  },
};

/**
 * Phones differ in how they show a badge, so the message also tells people to pick a number where
 * a style is offered. The error can't give an exact path as the one for calls does, and points to
 * the app's notifications in the phone's settings instead. The words for the two buttons are the
 * same as in the table above; a change to one table doesn't reach the other.
 */
const badges: Texts = {
  ru: {
    title: 'Значки на иконке Rivu',
    message:
      'Включите показ значков в системных настройках уведомлений Rivu, чтобы видеть новые сообщения и пропущенные звонки на иконке приложения. Если телефон предлагает выбор вида значка, выберите число.',
    allow: 'Открыть настройки',
    later: 'Позже',
    error: 'Не удалось открыть настройки. Откройте уведомления Rivu в настройках телефона и включите показ значков.',
  },
  en: {
    title: 'Vodudi app icon badges',
    message:
      'Enable app icon badges in the system notification settings for Vodudi to see new messages and missed calls. If your phone offers a badge style, choose a number.',
    allow: 'Open settings',
    later: 'Later',
    error: 'Could not open settings. Open Vodudi notifications in your phone settings and enable app icon badges.',
  },
  de: {
    title: 'App-Symbol-Badges für Vodudi',
    message:
      'Aktiviere App-Symbol-Badges in den System-Benachrichtigungseinstellungen für Vodudi, um neue Nachrichten und verpasste Anrufe zu sehen. Wenn dein Telefon einen Badge-Stil anbietet, wähle eine Zahl.',
    allow: 'Einstellungen öffnen',
    later: 'Später',
    error:
      'Die Einstellungen konnten nicht geöffnet werden. Öffne die Vodudi-Benachrichtigungen in den Telefoneinstellungen und aktiviere App-Symbol-Badges.',
  },
  fr: {
    title: 'Badges sur l’icône Vodudi',
    message:
      'Activez les badges sur l’icône dans les paramètres de notification système de Vodudi pour voir les nouveaux messages et les appels manqués. Si votre téléphone propose un style de badge, choisissez un nombre.',
    allow: 'Ouvrir les paramètres',
    later: 'Plus tard',
    error:
      'Impossible d’ouvrir les paramètres. Ouvrez les notifications Vodudi dans les paramètres du téléphone et activez les badges sur l’icône.',
  },
  it: {
    title: 'Badge sull’icona di Vodudi',
    message:
      'Attiva i badge sull’icona nelle impostazioni di notifica di sistema di Vodudi per vedere nuovi messaggi e chiamate perse. Se il telefono offre uno stile per il badge, scegli un numero.',
    allow: 'Apri impostazioni',
    later: 'Più tardi',
    error:
      'Impossibile aprire le impostazioni. Apri le notifiche di Vodudi nelle impostazioni del telefono e attiva i badge sull’icona.',
  },
};

/** What the phone's system shows when it asks for calls over the whole screen. */
export function fullScreenSetupTexts(language: Language): SetupPromptTexts {
  // Returns the table's own object, not a copy, so it must not be changed by whoever gets it. For
  // 'de' its `later` is 'Später'.
  return fullScreen[language];
}

/** The same for the number on the app's icon. */
export function badgeSetupTexts(language: Language): SetupPromptTexts {
  // The caller passes the language at the moment of asking, so a switch of language before that is
  // still taken into account.
  return badges[language];
}
