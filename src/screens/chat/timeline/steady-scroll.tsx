import { ScrollView, type ScrollViewProps } from 'react-native';

/**
 * The package's own scroll view is out of its reach while the list is being drawn again. An opening chat lost its first
 * scroll by that, and its messages stayed hidden when a bar changed in the same moment.
 */
export const steadyScroll = { renderScrollComponent: (props: ScrollViewProps) => <ScrollView {...props} /> };
