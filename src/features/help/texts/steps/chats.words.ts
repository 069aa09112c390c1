import { type HelpSteps, step } from '../action-step';

/** What is written, said and read. */
export const chatSteps: HelpSteps = {
  messages: [
    step(
      'compose',
      1,
      'tap',
      [
        'Напишите или прикрепите',
        'Write or attach',
        'Schreib oder häng etwas an',
        'Écrivez ou joignez',
        'Scrivi o allega',
      ],
      [
        'Текст пишите в поле внизу. Чтобы добавить фото и видео, нажмите + слева и выберите «Галерея».',
        'Write in the field at the bottom. For photos and videos, tap the + beside it and choose “Gallery”.',
        'Schreib unten ins Feld. Für Fotos und Videos tippst du auf das + daneben und wählst „Galerie“.',
        'Écrivez dans le champ en bas. Pour des photos et vidéos, touchez le + à côté et choisissez « Galerie ».',
        'Scrivi nel campo in basso. Per foto e video tocca il + accanto e scegli «Galleria».',
      ],
    ),
    step(
      'menu',
      2,
      'hold',
      [
        'Ответьте на сообщение',
        'Reply to a message',
        'Antworte auf eine Nachricht',
        'Répondez à un message',
        'Rispondi a un messaggio',
      ],
      [
        'Удерживайте сообщение и выберите «Ответить». Цитата появится над полем ввода.',
        'Hold a message and choose “Reply”. The quote appears above the field.',
        'Halte eine Nachricht gedrückt und wähle „Antworten“. Das Zitat steht dann über dem Feld.',
        'Maintenez le doigt sur un message et choisissez « Répondre ». La citation apparaît au-dessus du champ.',
        'Tieni premuto un messaggio e scegli «Rispondi». La citazione appare sopra il campo.',
      ],
    ),
    step(
      'compose',
      3,
      'tap',
      ['Проверьте и отправьте', 'Check it and send', 'Prüfen und senden', 'Vérifiez et envoyez', 'Controlla e invia'],
      [
        'Текст уходит в открытый чат по стрелке. Фото и видео с подписью — по кнопке «Отправить».',
        'The arrow sends your text to the open chat. Photos and videos go with their captions: “Send”.',
        'Der Pfeil sendet deinen Text in den offenen Chat. Fotos und Videos gehen mit ihrem Text los: „Senden“.',
        'La flèche envoie votre texte dans la discussion ouverte. Les photos et vidéos partent avec leur légende : « Envoyer ».',
        'La freccia invia il testo nella chat aperta. Foto e video partono con la didascalia: «Invia».',
      ],
    ),
  ],
  voice: [
    step(
      'voice',
      1,
      'hold',
      [
        'Удерживайте микрофон',
        'Hold the microphone',
        'Halte das Mikrofon gedrückt',
        'Maintenez le micro',
        'Tieni premuto il microfono',
      ],
      [
        'Волна и время показывают, что запись идёт. Отпустите палец на кнопке, и будет пауза.',
        'The wave and the time show that it is recording. Let go on the button to pause.',
        'Welle und Zeit zeigen, dass aufgenommen wird. Lass auf dem Knopf los: Pause.',
        'L’onde et le temps montrent que ça enregistre. Relâchez sur le bouton pour faire une pause.',
        'L’onda e il tempo mostrano che sta registrando. Stacca il dito dal pulsante per la pausa.',
      ],
    ),
    step(
      'voice',
      2,
      'swipe',
      [
        'Уведите палец в сторону',
        'Slide your finger away',
        'Zieh den Finger weg',
        'Écartez le doigt',
        'Sposta il dito di lato',
      ],
      [
        'Запись продолжится без удержания. Коснитесь микрофона, чтобы поставить её на паузу.',
        'It goes on recording without your finger. Tap the microphone to pause.',
        'Die Aufnahme läuft ohne Finger weiter. Tippe auf das Mikrofon, um sie anzuhalten.',
        'L’enregistrement continue sans votre doigt. Touchez le micro pour faire une pause.',
        'La registrazione va avanti da sola. Tocca il microfono per metterla in pausa.',
      ],
    ),
    step(
      'voice',
      3,
      'tap',
      [
        'Продолжите или отправьте',
        'Go on, or send it',
        'Sprich weiter oder sende',
        'Continuez ou envoyez',
        'Continua o invia',
      ],
      [
        'На паузе снова удерживайте микрофон, чтобы продолжить. Стрелка отправит запись, крестик удалит.',
        'While it is paused, hold the microphone to go on. The arrow sends it, the cross deletes it.',
        'In der Pause hältst du das Mikrofon, um weiterzusprechen. Der Pfeil sendet, das Kreuz löscht.',
        'En pause, maintenez le micro pour continuer. La flèche envoie, la croix supprime.',
        'In pausa, tieni premuto il microfono per continuare. La freccia invia, la croce elimina.',
      ],
    ),
  ],
  unread: [
    step(
      'unread',
      1,
      'tap',
      [
        'Где видно новые сообщения',
        'Where new messages show',
        'Wo du Neues siehst',
        'Où voir les nouveaux messages',
        'Dove vedi i nuovi messaggi',
      ],
      [
        'Личные — значком у имени на вкладке «Близкие», групповые — числом на вкладке «Общие чаты».',
        'Personal ones show beside the name on the “Your people” tab, those of groups on the “Groups” tab.',
        'Persönliche stehen im Tab „Deine Leute“ beim Namen, die aus Gruppen zählt der Tab „Gruppen“.',
        'Les personnels se voient près du nom dans l’onglet « Proches », ceux des groupes sur l’onglet « Groupes ».',
        'Quelli personali sono accanto al nome nella scheda «Persone care», quelli dei gruppi sulla scheda «Gruppi».',
      ],
    ),
    step(
      'unread',
      2,
      'tap',
      ['Пропущенные звонки', 'Missed calls', 'Verpasste Anrufe', 'Appels manqués', 'Chiamate perse'],
      [
        'Число на вкладке «Звонки» — пропущенные звонки. Откройте её, чтобы увидеть, кто звонил.',
        'The number on the “Calls” tab counts missed calls. Open it to see who rang.',
        'Die Zahl am Tab „Anrufe“ zählt verpasste Anrufe. Öffne ihn, um zu sehen, wer es war.',
        'Le nombre sur l’onglet « Appels » compte les appels manqués. Ouvrez-le pour voir qui a appelé.',
        'Il numero sulla scheda «Chiamate» conta le chiamate perse. Aprila per vedere chi ha chiamato.',
      ],
    ),
    step(
      'unread',
      3,
      'swipe',
      ['Прочитайте новое', 'Read what is new', 'Lies, was neu ist', 'Lisez les nouveautés', 'Leggi le novità'],
      [
        'Откройте чат и пролистайте к новым сообщениям: счётчик очистится.',
        'Open the chat and scroll to the new messages. Voice messages needn’t be played to clear the count.',
        'Öffne den Chat und scrolle zum Neuen. Sprachnachrichten musst du dafür nicht anhören.',
        'Ouvrez la discussion et allez aux nouveaux messages. Inutile d’écouter les messages vocaux pour vider le compteur.',
        'Apri la chat e scorri fino ai nuovi messaggi. Per azzerare il numero non serve ascoltare i vocali.',
      ],
    ),
  ],
};
