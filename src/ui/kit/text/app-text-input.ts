/** The same for fields. In a browser they are a good deal of code, which runs at the first field. */
export { TextInput as AppTextInput } from 'react-native';
