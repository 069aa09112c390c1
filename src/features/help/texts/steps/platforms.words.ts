import type { FiveTexts } from '../action-step';

/** What a step says instead on one platform. */
export const platformStepDetails: readonly { topic: string; phase: number; platform: string; detail: FiveTexts }[] = [
  {
    topic: 'notifications',
    phase: 3,
    platform: 'android',
    detail: [
      'Разрешите приложению в настройках телефона уведомления, работу в фоне и экран входящего звонка.',
      'In your phone’s settings, allow the app notifications, background activity and the incoming call screen.',
      'Erlaube der App am Telefon Benachrichtigungen, Hintergrundaktivität und den Bildschirm für Anrufe.',
      'Dans les réglages du téléphone, autorisez les notifications, l’activité en arrière-plan et l’écran d’appel entrant.',
      'Nelle impostazioni del telefono consenti notifiche, attività in background e schermata delle chiamate.',
    ],
  },
];
