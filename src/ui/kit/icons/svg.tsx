/** What small drawings are made of. */
export { Circle, G, Path, Svg } from 'react-native-svg';
