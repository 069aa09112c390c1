import { ScrollView, StyleSheet } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { PendingAttachments } from '@/screens/chat/notices/pending-attachments';
import { uiSize } from '@/ui/kit/text/ui-scale';

/** The statuses that are being saved, or couldn't be. Many of them leave room for what stands beside. */
export function PendingStories({ hub }: { hub: Messenger }) {
  return (
    <ScrollView style={styles.list}>
      <PendingAttachments scope={hub} fontScale={1.12} />
    </ScrollView>
  );
}

const styles = StyleSheet.create({ list: { alignSelf: 'stretch', flexGrow: 0, maxHeight: uiSize(360) } });
