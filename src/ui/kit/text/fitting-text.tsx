/** A text with `adjustsFontSizeToFit`. */
export { Text as FittingText } from 'react-native';
