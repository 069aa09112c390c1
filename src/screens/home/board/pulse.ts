import { StyleSheet } from 'react-native';

/** How the badge of unread messages draws the eye now and then; `still` is its strength while nothing may move. */
export const pulse = { restMs: 3600, fadeMs: 1200, faint: 0.12, strong: 0.65, still: 0.25 };

/** The ground behind the drawn envelope, and as large as that. */
export const pulseStyles = StyleSheet.create({
  paper: {
    position: 'absolute',
    top: '21%',
    bottom: '21%',
    left: '12%',
    right: '12%',
    borderRadius: 3,
    backgroundColor: '#9ca3af',
  },
});
