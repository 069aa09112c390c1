import type { ReactNode } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { useLanguage } from '@/core/i18n/use-language';
import { challengeArt, useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

type NoticeProps = {
  scene: 'empty' | 'roster' | 'retry' | 'finish';
  title: string;
  caption: string;
  children?: ReactNode;
};

/** Tells something in the middle of a page. A question lies on a card. */
export function ChallengeNotice({ scene, title, caption, children }: NoticeProps) {
  useLanguage();
  const { notices, ink, paperInk } = useChallengeLook();
  const unit = useUnits();
  const isCard = scene === 'finish';
  const colour = isCard ? paperInk : ink;
  const [name, width, height] = notices[scene] ?? [];
  return (
    <View style={[styles.notice, { gap: unit(5), padding: unit(isCard ? 12 : 4) }]}>
      {isCard && <ChallengeSurface kind="notice" />}
      {name && (
        <Image
          aria-hidden
          source={challengeArt(name)}
          resizeMode="contain"
          fadeDuration={0}
          style={{ width: unit(width!), height: unit(height!) }}
        />
      )}
      <Words accessibilityRole="header" size={12} bold centred colour={colour}>
        {title}
      </Words>
      <Words size={8.8} centred colour={colour}>
        {caption}
      </Words>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ notice: { alignItems: 'center', alignSelf: 'stretch' } });
