import { StyleSheet } from 'react-native';
import { PlainView } from '../light/plain-view';

/** Stands inside a control that is lower than a finger needs: browsers know no `hitSlop`, and take a touch of this for one. */
export function TouchReach({ reach }: { reach: number }) {
  return <PlainView style={[styles.reach, { top: -reach, bottom: -reach }]} />;
}

const styles = StyleSheet.create({ reach: { position: 'absolute', left: 0, right: 0 } });
