/*
 * Shows the responses to one question as a column of bubbles that can be folded away, and offers
 * the face and the clock time of an entry to other code. Names and pictures come from the company
 * passed in. Whether the list is folded is the caller's state: the button merely reports the tap,
 * and the list changes when the new value comes back.
 */
import { StyleSheet, View } from 'react-native';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import type { PhotoPointResponse } from '@/model/activities/photo-point/thread-record';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { commentText } from './questions';
import { Readable } from './reading';

/** Who is in the chat, and what everybody is called. */
export type Company = { people: readonly ToolPerson[]; nameOf: (publicKey: string) => string };

/**
 * One writer for all entries, made when the module loads. It gives hours and minutes without a
 * date.
 */
const clockText = dateWriter({ hour: '2-digit', minute: '2-digit' });
export const timeOf = ({ message }: ToolEntry) => clockText(message.time);

export function Face({ of, company }: { of: string; company: Company }) {
  // Someone who isn't among the people, such as an author who has left, still gets a face: the
  // empty object leaves the photo undefined and the name comes from nameOf. That default is also
  // used when a person is found without a name.
  const { name = company.nameOf(of), photo } = company.people.find(({ publicKey }) => publicKey === of) ?? {};
  return <AvatarPicture name={name} photo={photo} size={uiSize(36)} />;
}

type CommentsProps = {
  comments: readonly PhotoPointResponse[];
  company: Company;
  /**
   * Folded comments aren't rendered at all, so no Readable exists for them and none of them can be
   * noticed as read.
   */
  isFolded: boolean;
  onFold: () => void;
};

/** What people answered to one question. */
export function Comments({ comments, company, isFolded, onFold }: CommentsProps) {
  const { ink, muted, accent, background, line } = usePhotoPointLook();
  // Without comments the toggle goes too. The hook above has to stay before this return, since
  // hooks must run in the same order on each render.
  if (!comments.length) return null;
  // The first bubble stands at the left edge, later ones are indented. A tick is put before a
  // comment that is done but carries no action; done ones are green either way. When folded, the
  // button tells how many comments there are in all, not how many are new.
  return (
    <View style={styles.list}>
      {!isFolded &&
        comments.map((comment, place) => (
          <View
            key={entryKey(comment.entry)}
            testID="photo-point-response"
            style={[styles.comment, place > 0 && styles.further, { backgroundColor: background, borderColor: line }]}
          >
            <SectionText style={[styles.small, { color: muted }]}>
              {`${company.nameOf(comment.entry.author)} · ${timeOf(comment.entry)}`}
            </SectionText>
            <Readable entry={comment.entry}>
              <SectionText selectable style={[styles.text, { color: comment.done ? '#228845' : ink }]}>
                {(comment.done && !comment.action ? '✓ ' : '') + commentText(comment)}
              </SectionText>
            </Readable>
          </View>
        ))}
      <PhotoPointButton
        id="photo-point-thread-toggle"
        label={t(isFolded ? 'Ещё комментариев' : 'Свернуть переписку')}
        isExpanded={!isFolded}
        onPress={onFold}
        style={styles.toggle}
      >
        <SectionText style={[styles.small, { color: accent }]}>
          {isFolded ? `${t('Ещё комментариев')}: ${comments.length} ▾` : `${t('Свернуть переписку')} ▴`}
        </SectionText>
      </PhotoPointButton>
    </View>
  );
}

/**
 * The indented bubbles also get a smaller maximum width. It replaces the 92% because that style
 * comes later in the array, and keeps the margin from pushing a long comment past the edge.
 */
const styles = StyleSheet.create({
  list: { gap: uiSize(8) },
  comment: {
    alignSelf: 'flex-start',
    maxWidth: '92%',
    gap: uiSize(2),
    paddingHorizontal: uiSize(12),
    paddingVertical: uiSize(8),
    borderWidth: 1,
    borderRadius: uiSize(12),
  },
  further: { marginLeft: uiSize(24), maxWidth: '86%' },
  small: { fontSize: uiSize(13) },
  text: { fontSize: uiSize(16), lineHeight: uiSize(21) },
  toggle: { alignSelf: 'flex-start', minHeight: uiSize(44), justifyContent: 'center' },
});
