/** Every text of the app is drawn through these or through `section-text`: one place to change them all. */
export { Text as AppText, TextInput as AppTextInput } from 'react-native';
