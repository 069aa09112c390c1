import { useEffect } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { applyLanguage, type Language } from '@/core/i18n/language';
import { entries } from './entries';
import { themes } from './themes';

/** The entry named `shown`, or all of them, in one language and theme. */
export function Specimens({ shown, language, theme }: { shown: string; language: Language; theme: string }) {
  useEffect(() => applyLanguage(language), [language]);
  const Theme = themes[theme] ?? View;
  return (
    <ScrollView contentContainerStyle={styles.list}>
      {[...entries].map(([name, { title, draw: Entry }]) =>
        shown && shown !== name ? null : (
          <View key={name}>
            <Text style={styles.title}>{title}</Text>
            <Theme>
              <Entry />
            </Theme>
          </View>
        ),
      )}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  list: { padding: 16, gap: 24 },
  title: { fontSize: 12, color: '#6b7280', marginBottom: 8 },
});
