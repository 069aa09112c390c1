import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Circle, Svg } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { EXPERIMENT_ITEM_LIMIT } from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesField } from '../look/fields';
import { RolesGlyph } from '../look/glyph';
import { RolesArt, RolesSurface } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';

type EditableTaskProps = {
  value: string;
  label: string;
  id?: string;
  editable: boolean;
  index: number;
  count: number;
  onEdit: (text: string) => void;
  /** By -1 it goes up, by 1 down. */
  onMove: (by: -1 | 1) => void;
  onRemove?: (() => void) | undefined;
  /** The picture that it is held by. */
  picture?: string | undefined;
};

/** A task that is still being thought of. Its handle unfolds what moves it. */
export function RolesEditableTask(props: EditableTaskProps) {
  const { value, label, id, editable, index, count, onEdit, onMove, onRemove, picture } = props;
  const { px, ink, muted } = useRolesLook();
  const [isUnfolded, setUnfolded] = useState(false);
  const canMove = editable && count > 1;
  const move = (by: -1 | 1) => () => {
    setUnfolded(false);
    onMove(by);
  };
  return (
    <View>
      <View style={[styles.line, { minHeight: px(55) }]}>
        <RolesSurface kind="row" />
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={`${t('Порядок дел')} · ${value || label}`}
          aria-expanded={isUnfolded}
          disabled={!canMove}
          onPress={() => setUnfolded(!isUnfolded)}
          style={[styles.end, { width: Math.max(44, px(49)) }]}
        >
          {picture ? <RolesArt kind={picture} width={32} height={29} /> : <Grip color={muted} />}
        </Pressable>
        <RolesField
          id={id}
          label={label}
          value={value}
          onChangeText={onEdit}
          maxLength={EXPERIMENT_ITEM_LIMIT}
          editable={editable}
          style={[styles.field, { color: ink, fontSize: px(18) }]}
        />
        {onRemove ? (
          <Pressable
            testID={`experiment-remove-${index}`}
            accessibilityRole="button"
            accessibilityLabel={`${t('Убрать')} ${index + 1}`}
            disabled={!editable}
            onPress={onRemove}
            style={styles.end}
          >
            <RolesLabel>×</RolesLabel>
          </Pressable>
        ) : (
          <View style={[styles.end, { width: px(35) }]}>
            <RolesGlyph kind="pencil" />
          </View>
        )}
      </View>
      {isUnfolded && (
        <View style={[styles.bar, { gap: px(8), paddingVertical: px(6) }]}>
          <RolesButton
            isSmall
            kind="secondary"
            id={`roles-task-up-${index}`}
            label={`↑ ${t('Выше')}`}
            disabled={!editable || index === 0}
            onPress={move(-1)}
          />
          <RolesButton
            isSmall
            kind="secondary"
            id={`roles-task-down-${index}`}
            label={`↓ ${t('Ниже')}`}
            disabled={!editable || index === count - 1}
            onPress={move(1)}
          />
        </View>
      )}
    </View>
  );
}

function Grip({ color }: { color: string }) {
  const { px } = useRolesLook();
  return (
    <Svg width={px(16)} height={px(27)} viewBox="0 0 16 27" aria-hidden>
      {[5, 13, 21].map(y => [4, 12].map(x => <Circle key={`${x} ${y}`} cx={x} cy={y} r={2.2} fill={color} />))}
    </Svg>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center' },
  end: { minWidth: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  field: { flex: 1, minWidth: 0, fontWeight: '600' },
  bar: { flexDirection: 'row', justifyContent: 'center' },
});
