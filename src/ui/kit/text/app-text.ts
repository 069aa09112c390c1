/** Every text of the app is drawn through this or through `section-text`: one place to change them all. */
export { Text as AppText } from 'react-native';
