/*
 * Shows the building blocks of plain pages in one column: a step heading, buttons, a selected
 * card, notices and the registration look. Buttons and Registration are split out as components
 * and share an empty press handler. Most texts reuse phrases that already go through t(), so they
 * follow the chosen language.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button, LowButtons } from '@/ui/kit/controls/button';
import { MediaPermissionHelp } from '@/ui/kit/notices/media-permission';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { Step } from '@/ui/kit/pages/page';
import { g, modes } from '@/ui/kit/pages/page-styles';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

/**
 * The buttons need a handler, but a press here should change nothing.
 */
const press = () => {};

/**
 * One label runs through the variants, so that differences between the buttons come from their
 * props and not from the text. The last is wrapped in LowButtons, where a bare value means true,
 * and takes its look from that context as well as from its own props.
 */
function Buttons() {
  const label = t('Открыть настройки приложения');
  return (
    <>
      <Button onPress={press}>{label}</Button>
      <Button onPress={press} prominent icon="link">
        {label}
      </Button>
      <Button onPress={press} secondary icon="photo">
        {label}
      </Button>
      <Button onPress={press} compact disabled>
        {label}
      </Button>
      <Button onPress={press} danger>
        {label}
      </Button>
      <Button onPress={press} danger softDanger>
        {label}
      </Button>
      <LowButtons.Provider value>
        <Button onPress={press} label="low">
          {label}
        </Button>
      </LowButtons.Provider>
    </>
  );
}

/**
 * Shows the registration styles on a surface with a title, an open and a locked input, two buttons
 * and a legal link.
 */
function Registration() {
  // The styles are computed from uiSize and colors during the render rather than once at load. In
  // the locked input, lockedInput comes second in the array and so overrides what it shares with
  // input.
  const look = registrationAppearance(uiSize, colors);
  return (
    <View style={look.surface}>
      <SectionText style={look.title}>{t('Открыть настройки приложения')}</SectionText>
      <SectionTextInput style={look.input} defaultValue="Anna" />
      <SectionTextInput style={[look.input, look.lockedInput]} defaultValue="Anna" editable={false} />
      <Button onPress={press} registration>
        {t('Открыть настройки приложения')}
      </Button>
      <Button onPress={press} registration secondary>
        {t('Назад')}
      </Button>
      <SectionText style={look.legalLink}>{t('Закрыть просмотр')}</SectionText>
    </View>
  );
}

/**
 * The step is shown as the second of three. The card takes its label from the first entry of
 * modes, and the optional access leaves the label blank instead of throwing if that list is empty.
 */
export const entry: GalleryEntry = {
  title: 'Pages',
  draw: () => (
    <View style={g.page}>
      <Step number={2} total={3} title={t('Открыть настройки приложения')}>
        {t('В настройках приложения включите «Микрофон» и «Камера», затем вернитесь в приложение.')}
      </Step>
      <Buttons />
      <View style={[g.card, g.selected]}>
        <SectionText style={g.label}>{modes[0]?.title}</SectionText>
        <SectionText style={g.small}>{t('Через личный сервер')}</SectionText>
      </View>
      <TransientNotice style={g.error}>
        {t('В настройках приложения включите «Микрофон» и «Камера», затем вернитесь в приложение.')}
      </TransientNotice>
      <MediaPermissionHelp />
      <Registration />
    </View>
  ),
};
