/*
 * Draws the member card for a current member and for somebody outside the group, and looks whether
 * the button that opens a chat is there.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { groupOf, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider, initialInsets } from '@/platform/window-frame';
import { GroupContactDetails } from './member-details';

test('whoever has left a group and is no contact can’t be written to', () => {
  applyLanguage('ru');
  const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
  const group = groupOf([anna, boris]);
  // Only the fields that the card reads from the hub while drawing; nothing is pressed, so no
  // request is needed.
  const hub = { groups: [group], identity: anna, publicKey: anna.publicKey } as unknown as GroupHub;
  const canWriteTo = ({ publicKey, name }: typeof anna) => {
    const { unmount } = render(
      <InsetsProvider initialMetrics={initialInsets}>
        <GroupContactDetails {...{ hub, groupId: group.id, publicKey, name }} onClose={() => {}} onError={() => {}} />
      </InsetsProvider>,
    );
    // queryByRole gives null when the button is missing, where getByRole would throw.
    const way = screen.queryByRole('button', { name: 'Открыть чат' });
    unmount();
    return way !== null;
  };
  // Boris is in the group and Clara isn't; neither is a contact.
  expect([boris, clara].map(canWriteTo)).toEqual([true, false]);
});
