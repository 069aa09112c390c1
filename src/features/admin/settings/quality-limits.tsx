/*
 * Shows the upper limits of call quality for two groups of clients, and lets them be changed and
 * saved. The state lives in an editor outside React: a choice goes to the editor, whose new
 * snapshot renders the page again. Until a draft is there, only a button for loading is offered.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { QUALITY_AUDIO_LIMITS, QUALITY_VIDEO_LIMITS, type QualityCeilings } from '@/net/api/records/quality-access';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAdminBack } from '../form/back-action';
import { AdminChoices } from '../form/fields';
import { AdminPageHead, AdminSuccess } from '../form/page-parts';
import { CHANGED_BY_ANOTHER } from '../form/record-editor';
import type { AdminSectionProps } from '../section-props';
import { AdminQualityLimitsEditor, type ClientGroup } from './quality-limits-store';
import { adminSettingTitles } from './titles';

/**
 * The first of each pair is the key of the group's limits in the draft.
 */
const GROUPS: readonly (readonly [ClientGroup, string])[] = [
  ['ordinary', 'Обычные клиенты'],
  ['dedicated', 'Выделенные клиенты'],
];

/**
 * Ties an editor to the life of a component, and gives both the editor, for its actions, and its
 * present state.
 */
export function useAdminQualityLimits(client: ServerClient) {
  // The initializer runs on mounting and not on each render, so edits aren't lost to a new editor.
  const [editor] = useState(() => new AdminQualityLimitsEditor(client));
  // Loads once the component is there, and disposes of the editor when it goes.
  useEffect(() => {
    void editor.load();
    return () => editor.dispose();
  }, [editor]);
  // React calls both functions without their object, so they have to be bound to the editor.
  return { editor, state: useSyncExternalStore(editor.subscribe, editor.getSnapshot) };
}

/** How good calls may be at most, for everybody and for those who choose the quality themselves. */
export function AdminQualityLimits({ client, onBack, backRef }: AdminSectionProps) {
  const { editor, state } = useAdminQualityLimits(client);
  const { draft, busy, authorized, conflict, error, notice } = state;
  // Read from the editor on each render, as it isn't taken from the snapshot like the rest.
  const { dirty } = editor;
  // Going back has to know of unsaved changes as well as of a request under way.
  const leave = useAdminBack(backRef, onBack, { dirty, busy });
  // Saving needs a change, no request under way and no conflict. After a conflict the way on is to
  // load the current settings, a button that also appears whenever there are unsaved changes.
  // Without a draft, loading can be repeated only while `authorized` holds.
  return (
    <>
      <AdminPageHead title={adminSettingTitles.voice} busy={busy} onLeave={leave} />
      <SectionText style={g.small}>
        {t(
          'Это верхние пределы. При слабом соединении звук и видео автоматически снижают качество. HD вложений доступно всем.',
        )}
      </SectionText>
      {draft ? (
        <>
          <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(12) }}>
            {GROUPS.map(([group, title]) => (
              <View key={group} style={[g.card, { flexGrow: 1, flexBasis: uiSize(260) }]}>
                <SectionText accessibilityRole="header" style={g.heading}>
                  {t(title)}
                </SectionText>
                <LimitChoices
                  ceilings={draft[group]}
                  disabled={busy}
                  onChange={(field, value) => editor.change(group, field, value)}
                />
              </View>
            ))}
          </View>
          <Button disabled={busy || !dirty || conflict} onPress={() => void editor.save()}>
            {t(busy ? 'Сохраняем…' : 'Сохранить изменения')}
          </Button>
          {(dirty || conflict) && (
            <Button secondary disabled={busy} onPress={() => void editor.load()}>
              {t('Загрузить актуальные настройки')}
            </Button>
          )}
        </>
      ) : (
        <Button disabled={busy || !authorized} onPress={() => void editor.load()}>
          {t(busy ? 'Загружаем…' : 'Повторить загрузку')}
        </Button>
      )}
      {[conflict && CHANGED_BY_ANOTHER, error].map(
        text =>
          text && (
            <SectionText key={text} accessibilityRole="alert" style={g.error}>
              {t(text)}
            </SectionText>
          ),
      )}
      <AdminSuccess text={notice} />
    </>
  );
}

/**
 * Has the limits of one group only; the caller adds which group it is when a change comes back.
 */
type LimitChoicesProps = {
  ceilings: QualityCeilings;
  disabled: boolean;
  onChange: (field: keyof QualityCeilings, value: number) => void;
};

function LimitChoices({ ceilings, disabled, onChange }: LimitChoicesProps) {
  // The choices work with strings, so limits are written as strings and turned back into numbers
  // on a change. The label is only for show: for a limit of 1500 the value is '1500', while the
  // text speaks of 1.5 megabits.
  const choices = (field: keyof QualityCeilings, label: string, limits: readonly number[]) => (
    <AdminChoices
      label={label}
      value={String(ceilings[field])}
      options={limits.map(limit => [String(limit), rateLabel(limit)] as const)}
      disabled={disabled}
      onChange={limit => onChange(field, Number(limit))}
    />
  );
  // Sound and video draw on separate lists of permitted limits, but share everything else.
  return (
    <>
      {choices('audioKbps', 'Предел звука звонка', QUALITY_AUDIO_LIMITS)}
      {choices('videoKbps', 'Предел видео звонка', QUALITY_VIDEO_LIMITS)}
    </>
  );
}

/** A thousand and more is said in megabits. */
function rateLabel(kbps: number): string {
  // 999 stays in kilobits, and 1000 becomes 1 megabit. Nothing is rounded.
  return kbps >= 1000 ? t('{0} Мбит/с', [kbps / 1000]) : t('{0} кбит/с', [kbps]);
}
