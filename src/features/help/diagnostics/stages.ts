/** What the phone may tell of how it received calls and messages. None of it says who or where. */
export const receptionStages: ReadonlySet<unknown> = new Set(
  `
  headless-start headless-finish headless-cancelled headless-failed
  js-next-read-start js-next-read-done js-access-start js-access-done js-client-start js-client-done
  js-privacy-start js-privacy-done js-removals-start js-removals-done js-reconcile-start js-reconcile-done
  js-blocks-start js-blocks-done js-blocks-save-start js-blocks-save-done js-contacts-start js-contacts-done
  js-dialogs-start js-dialogs-done
  js-answer-reserve-start js-answer-reserve-done js-answer-prepare-start js-answer-prepare-done
  js-answer-send-start js-answer-send-done js-rtc-remote-start js-rtc-remote-done
  js-rtc-microphone-start js-rtc-microphone-done js-rtc-camera-start js-rtc-camera-done
  js-rtc-local-start js-rtc-local-done js-rtc-ice-checking js-rtc-ice-connected js-rtc-connected
  js-rtc-route-start js-rtc-route-done
  js-presence-start js-presence-done js-caller-history-start js-caller-history-done js-caller-history-failed
  js-poll-failed js-poll-unauthorized
  js-refresh-start js-refresh-done js-inbox-start js-inbox-done js-delivery js-ring-prepare js-ring-ready js-report-call
  push-received push-rejected push-high push-normal push-downgraded push-expired push-native-start push-native-finish
  push-js-start push-js-done push-restore-done push-call-retry push-call-drained push-call-deadline push-call-failed
  push-fgs-failed push-task-failed
  call-reported call-answering call-connected call-finished
  fgs-ready fgs-failed audio-background-rejected notification-refresh-failed message-failed task-removed
  `
    .trim()
    .split(/\s+/),
);
