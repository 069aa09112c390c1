import { files } from '@/platform/files';
import { openLiveVideo } from './stand-ins/streaming-video/live-playback';

export async function openVideo(uri: string): Promise<{ url: string; release: () => void }> {
  return uri.startsWith('streaming-video:') ? openLiveVideo(uri) : files.open(uri);
}
