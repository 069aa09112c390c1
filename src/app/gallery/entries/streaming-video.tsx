import { createElement, useRef, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { openVideo } from '@/native/open-video';
import { type StreamingVideoModule, streamingVideoModule } from '@/native/streaming-video';
import type { GalleryEntry } from '../entries';

const TRANSFER = '1f'.repeat(16);

/** Encodes a picked video as for a chat, says what it takes, and plays the copy that the sender keeps. */
function StreamingVideo() {
  const [report, setReport] = useState<string[]>([]);
  const [address, setAddress] = useState('');
  const started = useRef(0);
  const add = (line: string) =>
    setReport(lines => [...lines, `${((performance.now() - started.current) / 1000).toFixed(1)} s: ${line}`]);

  async function encode(file: File) {
    started.current = performance.now();
    setReport([]);
    const video = streamingVideoModule() as StreamingVideoModule;
    const { producerRef, ...plan } = await video.mediaV2CreateProducer(URL.createObjectURL(file), {
      name: 'video.mp4',
      profile: '1080p',
      maxEdge: 1920,
      maxShortEdge: 1080,
      videoBitrate: 3_500_000,
      audioBitrate: 128_000,
    });
    add(`${plan.width} × ${plan.height}, ${plan.durationMs} ms, at most ${plan.reservedBytes} bytes`);
    const key = await video.mediaV2InstallSenderKey(TRANSFER, '2e'.repeat(32));
    await video.mediaV2StartProducer(producerRef, TRANSFER, key);
    for (;;) {
      const step = await video.mediaV2NextProducer(producerRef);
      if (!step.done) {
        add(`segment ${step.index}, ${step.clearBytes} bytes`);
        continue;
      }
      const { actualBytes, digest } = step.value;
      add(`all, ${actualBytes} bytes`);
      const copy = await video.mediaV2Resource(TRANSFER, 'send', digest, actualBytes);
      await video.mediaV2ReleaseProducer(producerRef);
      await video.mediaV2Release(key, false);
      return setAddress((await openVideo(copy.uri)).url);
    }
  }

  return (
    <View style={styles.list}>
      {createElement('input', {
        type: 'file',
        accept: 'video/*',
        'aria-label': 'Video',
        onChange: (event: { target: HTMLInputElement }) =>
          void encode(event.target.files![0]!).catch((error: Error) => add(error.message)),
      })}
      {report.map(line => (
        <Text key={line}>{line}</Text>
      ))}
      {address !== '' && createElement('video', { src: address, controls: true, style: { maxWidth: '100%' } })}
    </View>
  );
}

const styles = StyleSheet.create({ list: { gap: 4 } });

export const entry: GalleryEntry = { title: 'Streaming video', draw: () => <StreamingVideo /> };
