/*
 * Holds which windows lie over a group's chat and draws them. The chat calls useGroupWindows once
 * and hands the result to GroupWindows, which closes a window by setting the same state that
 * opened it.
 */
import { useState } from 'react';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { GroupContactDetails } from '../members/member-details';
import { GroupReportUser } from '../members/report-window';
import { GroupSettings, type GroupSettingsProps } from '../settings/group-settings';

/** What lies over the chat of a group: its settings, and one of its members, to be looked at or reported. */
export function useGroupWindows() {
  const [isSettingsOpen, setSettingsOpen] = useState(false);
  const [shownMember, showMember] = useState<string>();
  const [reported, report] = useState<string>();
  // A report counts as a shown member too. Settings alone make `isOpen` true but leave this false,
  // and the chat uses the difference to decide whether it is still visible.
  const isMemberShown = shownMember !== undefined || reported !== undefined;
  return {
    isOpen: isSettingsOpen || isMemberShown,
    isMemberShown,
    isSettingsOpen,
    setSettingsOpen,
    shownMember,
    showMember,
    reported,
    report,
  };
}

type GroupWindowsProps = Omit<GroupSettingsProps, 'onClose'> & {
  windows: ReturnType<typeof useGroupWindows>;
  hub: GroupHub | undefined;
  canRead: boolean;
  nameOf: (publicKey: string) => string;
};

/**
 * Losing canRead or the hub hides a window without clearing its state, so it shows again when they
 * return. The keys give each person a fresh window, with nothing kept from the one before.
 */
export function GroupWindows({ windows, hub, canRead, nameOf, ...settings }: GroupWindowsProps) {
  const { isSettingsOpen, setSettingsOpen, shownMember, showMember, reported, report } = windows;
  const { groupId, onError } = settings;
  return (
    <>
      {isSettingsOpen && canRead && <GroupSettings {...settings} onClose={() => setSettingsOpen(false)} />}
      {shownMember !== undefined && hub && (
        <GroupContactDetails
          key={shownMember}
          hub={hub}
          groupId={groupId}
          publicKey={shownMember}
          name={nameOf(shownMember)}
          onClose={() => showMember(undefined)}
          onError={onError}
        />
      )}
      {reported !== undefined && hub && (
        <GroupReportUser
          key={reported}
          hub={hub}
          groupId={groupId}
          publicKey={reported}
          name={nameOf(reported)}
          onClose={() => report(undefined)}
        />
      )}
    </>
  );
}
