import type { ComponentType } from 'react';
import type { AdminSectionProps } from '../section-props';
import { CallRouteSettings } from './call-route';
import { EmailSenderSettings } from './email-sender';
import { InvitationSettings } from './invitation-links';
import { MediaSettings, StorySettings } from './media-settings';
import { AdminQualityLimits } from './quality-limits';
import type { AdminSettingKind } from './titles';

const pages: Readonly<Record<AdminSettingKind, ComponentType<AdminSectionProps>>> = {
  media: MediaSettings,
  stories: StorySettings,
  voice: AdminQualityLimits,
  routing: CallRouteSettings,
  email: EmailSenderSettings,
  invitations: InvitationSettings,
};

/** One of the server's settings. */
export function AdminSettings({ kind, ...props }: AdminSectionProps & { kind: AdminSettingKind }) {
  const Page = pages[kind];
  return <Page {...props} />;
}
