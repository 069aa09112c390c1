/*
 * Records a round video and queues it as soon as the recorder hands it over.
 */
import { type PickedMediaSender, sendPicked } from '@/chat/send-picked';
import { ReelRecorder } from '@/screens/media/capture/reel-recorder';

type ReelSectionProps = { sender: PickedMediaSender; onQueued: () => void; onClose: () => void };

/** Records a round video for the chat, which leaves at once. */
export function ReelSection({ sender, onQueued, onClose }: ReelSectionProps) {
  return (
    <ReelRecorder
      onClose={onClose}
      onRecorded={async (file, hold) => {
        const queued = sendPicked([file], sender);
        // sendPicked has been given the file by now; hold comes before the wait, not after it.
        hold();
        await queued;
        onQueued();
      }}
    />
  );
}
