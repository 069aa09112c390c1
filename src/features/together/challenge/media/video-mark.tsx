import { StyleSheet, View } from 'react-native';
import { Icon } from '@/ui/kit/icons/icon';

/** The sign in the corner of a still that it stands for a video. */
export function VideoMark() {
  return (
    <View style={styles.mark}>
      <Icon name="play" size={11} color="#ffffff" />
    </View>
  );
}

const styles = StyleSheet.create({
  mark: {
    position: 'absolute',
    right: 3,
    bottom: 3,
    width: 20,
    height: 16,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 4,
    backgroundColor: '#00000099',
  },
});
