import { StyleSheet, View } from 'react-native';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { useEnvelopeAppearance } from '../appearance';

/** Behind a whole page. The `list` is that of letters that wait to be opened. */
export function JointBackdrop({ list }: { list: boolean }) {
  const { backdrops } = useEnvelopeAppearance('together');
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle, styles.backdrop]}>
      {list ? backdrops.list : backdrops.page}
    </View>
  );
}

const styles = StyleSheet.create({ backdrop: { justifyContent: 'flex-end' } });
