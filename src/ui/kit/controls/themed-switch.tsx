import { Switch } from 'react-native';
import { colors } from '../../theme/themed-styles';
import { SwitchReach } from './switch-reach';

type ThemedSwitchProps = {
  /** Translated. */
  label: string;
  isOn: boolean;
  disabled: boolean;
  onChange: (isOn: boolean) => void;
};

export function ThemedSwitch({ label, isOn, disabled, onChange }: ThemedSwitchProps) {
  // A browser gives the thumb a colour of its own while the switch is on.
  const thumb = { thumbColor: colors.white, activeThumbColor: colors.white };
  return (
    <SwitchReach>
      <Switch
        {...thumb}
        accessibilityLabel={label}
        value={isOn}
        disabled={disabled}
        style={disabled && { opacity: 0.5 }}
        onValueChange={onChange}
        trackColor={{ true: colors.blue, false: colors.line }}
      />
    </SwitchReach>
  );
}
