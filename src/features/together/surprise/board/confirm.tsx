import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { covered } from '@/ui/kit/windows/covered';
import { ActivityOverlay, useActivityHeading } from '../../frame/activity-host';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesHeading } from '../look/heading';
import { RolesPage } from '../look/page';
import { useRolesLook } from '../look/roles-look';

type RolesConfirmProps = {
  id: string;
  scene: 'release' | 'hide';
  /** What the head of the screen says meanwhile. */
  navTitle: string;
  title: string;
  detail: string;
  accept: string;
  cancel: string;
  disabled: boolean;
  busy: boolean;
  onAccept: () => void;
  onCancel: () => void;
  /** What it is about, behind the question. */
  preview?: ReactNode;
};

/** Asks once more. */
export function RolesConfirm(props: RolesConfirmProps) {
  const { busy, onCancel } = props;
  useActivityHeading(props.scene, props.navTitle);
  const close = useSteadyHandler(() => {
    if (!busy) onCancel();
  });
  return (
    <ActivityOverlay onClose={close}>
      <Question {...props} close={close} />
    </ActivityOverlay>
  );
}

function Question({
  id,
  scene,
  title,
  detail,
  accept,
  cancel,
  preview,
  ...rest
}: RolesConfirmProps & { close: () => void }) {
  const { disabled, busy, onAccept, close } = rest;
  const { question, hiding, px, bg, line, layout } = useRolesLook();
  const isHiding = scene === 'hide';
  const column = { width: layout.width };
  const page = [styles.page, column, { marginTop: layout.navHeight, backgroundColor: bg }];
  const acceptance = (
    <RolesButton key="accept" id={`${id}-accept`} label={accept} disabled={disabled || busy} onPress={onAccept} />
  );
  const refusal = (
    <RolesButton key="cancel" kind="secondary" id={`${id}-cancel`} label={cancel} disabled={busy} onPress={close} />
  );
  const buttons = isHiding ? [acceptance, refusal] : [refusal, acceptance];
  const spreadOver = (height: number) => [styles.spread, { minHeight: px(height) }];
  if (isHiding && hiding.over === 'page') {
    return (
      <View style={page}>
        <RolesPage id={id} scene="hide">
          <RolesHeading scene="hide" title={title} detail={detail} />
          {hiding.height ? (
            <RolesCard kind="confirm" style={spreadOver(hiding.height)}>
              <RolesLabel style={styles.centred}>{detail}</RolesLabel>
              {buttons}
            </RolesCard>
          ) : (
            buttons
          )}
        </RolesPage>
      </View>
    );
  }
  const words = (
    <>
      <RolesLabel
        bold
        accessibilityRole="header"
        style={[styles.centred, { fontSize: px(question.size), lineHeight: px(31) }]}
      >
        {title}
      </RolesLabel>
      <RolesLabel style={styles.centred}>{detail}</RolesLabel>
    </>
  );
  return (
    <View testID={id} style={styles.fill}>
      {preview && (
        <View {...covered} style={page}>
          {preview}
        </View>
      )}
      <MenuBackdrop testID={`${id}-backdrop`} label={cancel} color="#100c1066" disabled={busy} onDismiss={close} />
      {question.height ? (
        <RolesCard kind="confirm" style={[styles.sheet, column, spreadOver(question.height)]}>
          <View style={[styles.grip, { width: px(48), backgroundColor: line }]} />
          {words}
          {buttons}
        </RolesCard>
      ) : (
        <View style={[styles.sheet, column, { gap: px(8), padding: px(8), backgroundColor: bg }]}>
          <RolesCard kind="confirm">{words}</RolesCard>
          {buttons}
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  spread: { justifyContent: 'space-evenly' },
  centred: { textAlign: 'center' },
  page: { flex: 1, alignSelf: 'center' },
  sheet: { position: 'absolute', bottom: 0, alignSelf: 'center' },
  grip: { alignSelf: 'center', height: 4, borderRadius: 2 },
});
