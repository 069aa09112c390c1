/*
 * Shows one complaint: who sent it and about whom, the group, the reason, the texts sent so far,
 * and the form for the decision. It keeps no state of its own: edits go to the model and return
 * through `state`. The fields close while a save or an export runs, and the save button also waits
 * for a loading detail and for a draft that differs from what is saved.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import {
  MODERATION_TEXT_LIMIT,
  type ModerationDetail,
  type ModerationUser,
  moderationReasonLabel,
} from '@/net/api/records/moderation';
import { Button } from '@/ui/kit/controls/button';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { AdminChoices, AdminField } from '../form/fields';
import { WrittenText } from '../form/written-text';
import type { AdminModerationModel, AdminModerationState } from './moderation-model';
import { personName, shortTime, statusOptions } from './wording';

type ReportCardProps = {
  model: AdminModerationModel;
  state: AdminModerationState;
  /**
   * The detail from `state`, passed separately because the page has already made sure that it
   * exists.
   */
  detail: ModerationDetail;
  /**
   * The page asks about an unsaved draft before it follows this, since a new filter closes the
   * card.
   */
  onFilter: (publicKey: string) => void;
};

/** One complaint with all that was sent about it, and the decision. */
export function ReportCard({ model, state, detail, onFilter }: ReportCardProps) {
  // This cursor leads to older or newer texts of this one complaint, not to more of the queue.
  const { report, submissions, nextCursor } = detail;
  const { draftStatus, draftNote, saving, exporting, detailLoading } = state;
  // `detailLoading` is left out on purpose of the form's lock: further submissions don't touch the
  // draft, so writing may go on while they load.
  const isHeld = saving || exporting;
  // These describe the last saved decision, not the draft. Without `reviewedBy` the line is
  // missing; without a time it shows the name alone.
  const { reviewedBy, reviewedAt } = report;
  return (
    <RevealedPart style={g.card}>
      <Person title="Автор жалобы" user={report.reporter} onFilter={onFilter} />
      <Person title="На кого пожаловались" user={report.target} onFilter={onFilter} />
      <View>
        <SectionText style={g.small}>{`${t('Общий чат')}: ${report.groupTitle}`}</SectionText>
        <SectionText selectable style={g.small}>
          {report.groupId}
        </SectionText>
      </View>
      <SectionText style={g.heading}>{t(moderationReasonLabel(report.reason))}</SectionText>
      <SectionText style={g.small}>
        {`${shortTime(report.createdAt)} · ${t('Повторных обращений: {0}', [report.occurrences])}`}
      </SectionText>

      <SectionText accessibilityRole="header" style={g.heading}>
        {t('История обращений')}
      </SectionText>
      {submissions.map(({ id, createdAt, text }) => (
        <View key={id}>
          <SectionText style={g.small}>{shortTime(createdAt)}</SectionText>
          <WrittenText text={text} />
        </View>
      ))}
      {nextCursor && (
        <Button compact secondary disabled={detailLoading || isHeld} onPress={() => void model.moreSubmissions()}>
          {t('Показать ещё')}
        </Button>
      )}

      <AdminChoices
        label="Статус рассмотрения"
        value={draftStatus}
        options={statusOptions}
        onChange={status => model.editStatus(status)}
        disabled={isHeld}
      />
      <AdminField
        label="Комментарий администратора"
        value={draftNote}
        onChange={text => model.editNote(text)}
        multiline
        limit={MODERATION_TEXT_LIMIT}
        disabled={isHeld}
      />
      {reviewedBy && (
        <SectionText style={g.small}>
          {`${t('Администратор')}: ${personName(reviewedBy)}${reviewedAt ? ` · ${shortTime(reviewedAt)}` : ''}`}
        </SectionText>
      )}
      <Button disabled={isHeld || detailLoading || !model.dirty} onPress={() => void model.save()}>
        {t(saving ? 'Сохраняем…' : 'Сохранить решение')}
      </Button>
    </RevealedPart>
  );
}

type PersonProps = { title: string; user: ModerationUser; onFilter: (publicKey: string) => void };

/**
 * The full key is listed even when the heading already shows its first 12 characters. An empty
 * login or a missing account drops out, so somebody with neither gets a single line. The button
 * has no disabled state; while work is held, the page's `guarded` ignores the press.
 */
function Person({ title, user, onFilter }: PersonProps) {
  const { login, accountId, publicKey } = user;
  return (
    <View style={{ gap: uiSize(4) }}>
      <SectionText style={g.small}>{t(title)}</SectionText>
      <SectionText style={g.heading}>{personName(user)}</SectionText>
      {[login && `@${login}`, accountId && `ID: ${accountId}`, publicKey].filter(Boolean).map(line => (
        <SectionText key={line} selectable style={g.small}>
          {line}
        </SectionText>
      ))}
      <Button compact secondary onPress={() => onFilter(publicKey)}>
        {t('Все жалобы')}
      </Button>
    </View>
  );
}
