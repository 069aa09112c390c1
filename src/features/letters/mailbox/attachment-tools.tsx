/*
 * Draws the row of buttons that add media to a letter and, below it, whatever the pressed button
 * opens. A single state, the open tool, decides between the recorder and the source of photos,
 * films and files. What is picked or recorded goes to the mailbox through its own functions, and
 * no copy is kept here. The mode of the mailbox decides which tools there are and how their
 * buttons look.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { EnvelopeVoiceRecorder } from '@/screens/media/recording/envelope-recorder';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import type { Mailbox } from '../drafts/use-mailbox';
import { useEnvelopeAppearance } from '../look/appearance';
import { usePageWidth, useSupportMailboxMetrics } from '../look/mailbox-sizes';
import type { EnvelopePalette } from '../looks/envelope-look';
import { MailboxMediaSource } from './media-source';

/**
 * The keys travel further than this table: they become the kind of the media source and the end of
 * each button's testID. As const keeps the icon names as literal types.
 */
const tools = {
  image: { name: 'Фото', icon: 'photo' },
  video: { name: 'Видео', icon: 'play' },
  file: { name: 'Файл', icon: 'file' },
  voice: { name: 'Голос', icon: 'mic' },
} as const;

type Tool = keyof typeof tools;

/**
 * Buttons stand in this order. A new mode won't compile until it has a list here.
 */
const toolsOf: Readonly<Record<Mailbox['mode'], readonly Tool[]>> = {
  support: ['image', 'video', 'file', 'voice'],
  together: ['image', 'video', 'voice'],
};

type MailboxAttachmentToolsProps = { mailbox: Mailbox; palette: EnvelopePalette };

/** Adds photos, films, files and recordings to a letter. */
export function MailboxAttachmentTools({ mailbox, palette }: MailboxAttachmentToolsProps) {
  // A call disables the voice button, the recorder and capture in the media source; the other
  // buttons can still be used.
  const isCalling = useCallBusy();
  const { mode, loaded, busy, attachmentsFull, recordingPending } = mailbox;
  // One value for all tools, so opening one closes another. Undefined means that nothing is open.
  const [open, setOpen] = useState<Tool>();
  // Closes buttons and recorder alike. A pending recording is left out, since it should block the
  // buttons but not the recorder that holds it.
  const isClosed = attachmentsFull || !loaded || busy;
  return (
    <>
      <View style={[styles.row, { gap: mode === 'support' ? 7 : 10 }]}>
        {toolsOf[mode].map(tool => (
          <ToolButton
            key={tool}
            tool={tool}
            mode={mode}
            palette={palette}
            expanded={tool === open}
            disabled={isClosed || recordingPending || (tool === 'voice' && isCalling)}
            onPress={() => {
              // It would lie over the recorder.
              if (keyboard.top !== null) keyboard.dismiss();
              // Only voice closes on a second press, because the recorder is given no onClose. For
              // other tools the same value is set again and nothing changes.
              setOpen(tool === 'voice' && open === 'voice' ? undefined : tool);
            }}
          />
        ))}
      </View>
      {open && open !== 'voice' && (
        <MailboxMediaSource
          key={open}
          kind={open}
          palette={palette}
          onPick={mailbox.pick}
          onReel={mailbox.attachReel}
          onClose={() => setOpen(undefined)}
          captureDisabled={isCalling}
        />
      )}
      {open === 'voice' && <EnvelopeVoiceRecorder recorder={mailbox.recorder} disabled={isClosed || isCalling} />}
    </>
  );
}

type ToolButtonProps = Pick<MailboxAttachmentToolsProps, 'palette'> & {
  tool: Tool;
  mode: Mailbox['mode'];
  expanded: boolean;
  disabled: boolean;
  onPress: () => void;
};

function ToolButton({ tool, mode, palette, expanded, disabled, onPress }: ToolButtonProps) {
  const { s } = useSupportMailboxMetrics();
  // Scales the support buttons only: a page 390 wide makes them about 66.9 high in place of 58.
  // Joint buttons keep at least 78 on any page.
  const unit = usePageWidth() / 338;
  const isJoint = mode === 'together';
  const { name, icon } = tools[tool];
  // Read in both modes, as hooks must not be called conditionally, but used only where the button
  // is joint.
  const { ink, paper, edge, corners } = useEnvelopeAppearance('together');
  const isPaper = isJoint && tool !== 'voice';
  const look = isJoint ? { minHeight: 78, borderRadius: corners.tool } : { minHeight: 58 * unit, borderRadius: 9 };
  // A closed button has a transparent border, not none, so its content doesn't move when the
  // accent colour appears.
  const border = expanded ? palette.accent : isPaper ? edge : 'transparent';
  const [size, lineHeight] = isJoint ? [18, 25] : [16, 21];
  // The ring is 29 wide, like the bare icons beside it, so captions stay level. Its border leaves
  // 25 inside, hence the smaller icon of 17.
  const isRinged = tool === 'video' && !isJoint;
  return (
    <Pressable
      testID={`${mode}-add-${tool}`}
      accessibilityRole="button"
      accessibilityLabel={t(name)}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={[
        styles.tool,
        look,
        { borderColor: border, backgroundColor: isPaper ? paper : palette.soft },
        disabled && styles.disabled,
      ]}
    >
      <View style={isRinged && [styles.ring, { borderColor: palette.accent }]}>
        <Icon name={icon} size={isRinged ? 17 : isJoint ? 26 : 29} color={palette.accent} />
      </View>
      <SectionText
        matchIos
        numberOfLines={1}
        adjustsFontSizeToFit
        style={{ color: isPaper ? ink : palette.ink, fontSize: s(size), lineHeight: s(lineHeight) }}
      >
        {t(name)}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row' },
  tool: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: 2, padding: 4, borderWidth: 1 },
  ring: {
    width: 29,
    height: 29,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderRadius: 15,
  },
  disabled: { opacity: 0.5 },
});
