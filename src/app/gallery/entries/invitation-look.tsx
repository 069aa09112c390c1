/*
 * Shows the invitation button in a list of variants, first plain and then again with warm set
 * inside a WarmContactEntry. Below them a further button opens the email code dialog, whose
 * visibility and typed code are held in the state of InvitationLook.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { RegistrationEmailCode } from '@/screens/account/entry/email-code';
import { InvitationButton } from '@/screens/account/look/invitation-button';
import { RegistrationSection, WarmContactEntry } from '@/screens/account/look/warm-entry';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

/**
 * The label serves as key and button text and is split off before the rest is spread as props, so
 * labels must stay unique. 'not chosen' passes selected: false explicitly, whereas the variants
 * without that field pass nothing at all.
 */
const variants = [
  { label: 'primary' },
  { label: 'secondary', secondary: true },
  { label: 'strong secondary', secondary: true, strongSecondary: true },
  { label: 'danger', danger: true },
  { label: 'disabled', disabled: true },
  { label: 'chosen', selected: true },
  { label: 'not chosen', selected: false },
  { label: 'roomy, with a label that needs more than a single line on a narrow phone', roomy: true },
];

/**
 * draw returns an element instead of calling InvitationLook, so the two state hooks belong to that
 * component and not to whoever calls draw.
 */
export const entry: GalleryEntry = { title: 'Invitation look', draw: () => <InvitationLook /> };

function InvitationLook() {
  // The code lives outside the dialog and neither accepting nor closing resets it, so what was
  // typed is still passed in when the dialog opens again.
  const [code, setCode] = useState('');
  const [isOpen, setOpen] = useState(false);
  return (
    <View style={{ gap: uiSize(10) }}>
      {variants.map(({ label, ...look }) => (
        <InvitationButton key={label} {...look} onPress={() => {}}>
          {label}
        </InvitationButton>
      ))}
      <WarmContactEntry>
        <RegistrationSection title={t('Данные аккаунта')} icon="people" />
        {variants.map(({ label, ...look }) => (
          <InvitationButton key={label} warm {...look} onPress={() => {}}>
            {label}
          </InvitationButton>
        ))}
      </WarmContactEntry>
      <InvitationButton onPress={() => setOpen(true)}>{t('Код из письма')}</InvitationButton>
      <InsetsProvider>
        <RegistrationEmailCode
          visible={isOpen}
          email="anna@example.org"
          code={code}
          error=""
          busy={false}
          onChange={setCode}
          onAccept={() => setOpen(false)}
          onClose={() => setOpen(false)}
        />
      </InsetsProvider>
    </View>
  );
}
