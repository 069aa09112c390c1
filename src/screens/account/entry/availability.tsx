import { useEffect, useRef, useState } from 'react';
import { ActivityIndicator, Pressable, StyleSheet } from 'react-native';
import { assertRegistrationAvailable, checkRegistrationAvailability } from '@/account/service/confirmation';
import { failureText } from '@/core/i18n/failure-text';
import { type Language, language, t } from '@/core/i18n/language';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { Icon } from '@/ui/kit/icons/icon';
import { colors } from '@/ui/theme/themed-styles';
import { FieldIssue } from '../look/notices';
import { isEmail, isLogin, LONGEST_EMAIL } from './form-rules';

/** A new one each time the field is left, so that the same text counts anew. */
export type Blur = { readonly value: string };

type RegistrationAvailabilityProps = {
  field: 'login' | 'email';
  /** As typed. */
  value: string;
  disabled: boolean;
  blur: Blur | undefined;
  locale?: Language;
};

/** `failure` is empty when the value is free. `isAnswer` tells a refusal of the server from a check that didn't succeed. */
type Result = { failure: string; isAnswer: boolean };

const labels = {
  login: ['Проверить логин', 'Логин свободен'],
  email: ['Проверить e-mail', 'E-mail свободен'],
} as const;

/** The button in the right end of a field that asks whether the login or address is still free, and the answer below. */
export function RegistrationAvailability(props: RegistrationAvailabilityProps) {
  const { field, value, disabled, locale } = props;
  const { result, isBusy, check } = useAvailability(props);
  const isFree = result?.failure === '';
  const isOff = disabled || isBusy || !value.trim();
  const [ask, free] = labels[field];
  return (
    <>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t(isBusy ? 'Подождите…' : isFree ? free : ask, [], locale ?? language())}
        aria-busy={isBusy}
        disabled={isOff}
        onPress={check}
        style={[styles.button, disabled && styles.disabled]}
      >
        {isBusy ? (
          <ActivityIndicator size="small" color={colors.blue} />
        ) : (
          <Icon name={isFree ? 'check' : 'search'} size={20} color={isFree ? colors.green : colors.blue} />
        )}
      </Pressable>
      <FieldIssue text={result?.failure} />
    </>
  );
}

function useAvailability({ field, value, disabled, blur }: RegistrationAvailabilityProps) {
  const binding = value.trim().toLowerCase();
  const [held, setHeld] = useState<Result & { binding: string }>();
  const [isBusy, setBusy] = useState(false);
  const request = useRef<AbortController | undefined>(undefined);
  const result = held?.binding === binding ? held : undefined;

  const check = async () => {
    if (disabled || !binding || request.current) return;
    const own = new AbortController();
    request.current = own;
    setBusy(true);
    setHeld(undefined);
    const outcome = await ask(field, value, own.signal);
    // The field was changed or left for good meanwhile.
    if (request.current !== own) return;
    request.current = undefined;
    setHeld({ ...outcome, binding });
    setBusy(false);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer is worth nothing for another value
  useEffect(
    () => () => {
      request.current?.abort();
      request.current = undefined;
      setBusy(false);
      setHeld(undefined);
    },
    [binding, field],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once each time the field is left
  useEffect(() => {
    if (blur?.value.trim().toLowerCase() !== binding || result?.isAnswer) return;
    if (field === 'login' ? isLogin(binding) : binding.length <= LONGEST_EMAIL && isEmail(binding)) void check();
  }, [blur]);

  useServerReturn(result?.isAnswer === false, () => void check());

  return { result, isBusy, check };
}

async function ask(field: 'login' | 'email', value: string, signal: AbortSignal): Promise<Result> {
  let isAnswer = false;
  try {
    const availability = await checkRegistrationAvailability({ [field]: value }, signal);
    isAnswer = true;
    assertRegistrationAvailable(availability);
    return { failure: '', isAnswer };
  } catch (error) {
    return { failure: failureText(error), isAnswer };
  }
}

const styles = StyleSheet.create({
  button: {
    position: 'absolute',
    right: 0,
    top: 0,
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
  },
  disabled: { opacity: 0.6 },
});
