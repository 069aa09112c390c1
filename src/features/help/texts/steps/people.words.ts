import { type HelpSteps, step } from '../action-step';

/** Groups and calls. */
export const peopleSteps: HelpSteps = {
  groups: [
    step(
      'group',
      1,
      'tap',
      ['Создайте общий чат', 'Create a group', 'Erstelle eine Gruppe', 'Créez un groupe', 'Crea un gruppo'],
      [
        'На вкладке «Общие чаты» нажмите +, впишите название, выберите контакты и нажмите «Создать чат».',
        'On the “Groups” tab, tap +, type a name, choose contacts and tap “Create group”.',
        'Tippe im Tab „Gruppen“ auf +, gib einen Namen ein, wähle Kontakte und dann „Gruppe erstellen“.',
        'Dans l’onglet « Groupes », touchez +, donnez un nom, choisissez des contacts, puis « Créer le groupe ».',
        'Nella scheda «Gruppi» tocca +, scrivi un nome, scegli i contatti e tocca «Crea il gruppo».',
      ],
    ),
    step(
      'group',
      2,
      'tap',
      [
        'Посмотрите, кто в чате',
        'See who is in it',
        'Sieh nach, wer dabei ist',
        'Voyez qui en fait partie',
        'Guarda chi ne fa parte',
      ],
      [
        'Коснитесь названия чата: видны участники и кто в сети. Администраторам — и приглашённые.',
        'Tap the group’s name to see its members and who is online. Admins also see open invitations.',
        'Tippe auf den Namen der Gruppe: Mitglieder, und wer online ist. Admins sehen auch offene Einladungen.',
        'Touchez le nom du groupe : les membres et qui est en ligne. Les administrateurs voient aussi les invitations en attente.',
        'Tocca il nome del gruppo: vedi le persone e chi è online. Gli amministratori vedono anche gli inviti in attesa.',
      ],
    ),
    step(
      'group',
      3,
      'tap',
      [
        'Узнайте, чья реакция',
        'See who reacted',
        'Sieh nach, wer reagiert hat',
        'Voyez qui a réagi',
        'Guarda chi ha reagito',
      ],
      [
        'Коснитесь реакции под сообщением: откроется список тех, кто её поставил.',
        'Tap a reaction under a message to see everyone who chose it.',
        'Tippe auf eine Reaktion unter der Nachricht: Du siehst alle, die sie gewählt haben.',
        'Touchez une réaction sous un message pour voir tous ceux qui l’ont choisie.',
        'Tocca una reazione sotto un messaggio per vedere chi l’ha scelta.',
      ],
    ),
  ],
  calls: [
    step(
      'call',
      1,
      'tap',
      [
        'Позвоните из чата',
        'Call from the chat',
        'Ruf aus dem Chat an',
        'Appelez depuis la discussion',
        'Chiama dalla chat',
      ],
      [
        'Вверху личного чата трубка начнёт аудиозвонок, камера — видеозвонок. Разрешите доступ к микрофону и камере.',
        'At the top of a personal chat, the phone starts a voice call and the camera a video call. Allow the microphone and camera.',
        'Oben im Chat startet der Hörer einen Anruf und die Kamera einen Videoanruf. Erlaube Mikrofon und Kamera.',
        'En haut d’une discussion, le combiné lance un appel et la caméra un appel vidéo. Autorisez le micro et la caméra.',
        'In alto nella chat la cornetta avvia una chiamata, la videocamera una videochiamata. Consenti microfono e videocamera.',
      ],
    ),
    step(
      'call',
      2,
      'tap',
      [
        'Уберите кнопки с видео',
        'Hide the buttons',
        'Blende die Knöpfe aus',
        'Masquez les boutons',
        'Nascondi i pulsanti',
      ],
      [
        'Коснитесь свободного места на видео, и кнопки исчезнут. Ещё одно касание вернёт их.',
        'Tap an empty part of the video and the buttons go away. Tap again to bring them back.',
        'Tippe auf eine freie Stelle im Video, und die Knöpfe verschwinden. Noch ein Tipp holt sie zurück.',
        'Touchez un endroit libre de la vidéo : les boutons disparaissent. Touchez encore pour les revoir.',
        'Tocca un punto libero del video e i pulsanti spariscono. Tocca di nuovo per rivederli.',
      ],
    ),
    step(
      'call',
      3,
      'tap',
      ['Сверните видеозвонок', 'Make the call small', 'Mach den Anruf klein', 'Réduisez l’appel', 'Riduci la chiamata'],
      [
        'Стрелка вверху слева оставит собеседника в маленьком окне. Коснитесь его, чтобы вернуться.',
        'The arrow at the top left keeps the other person in a small window. Tap it to come back.',
        'Mit dem Pfeil oben links bleibt ein kleines Bild vom anderen. Tippe darauf, um zurückzukommen.',
        'La flèche en haut à gauche garde votre proche dans une petite fenêtre. Touchez-la pour revenir.',
        'La freccia in alto a sinistra lascia l’altra persona in una finestrella. Toccala per tornare.',
      ],
    ),
  ],
};
