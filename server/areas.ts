import { accounts } from './areas/accounts';
import { adminAgreements } from './areas/admin-agreements';
import { adminBroadcasts } from './areas/admin-broadcasts';
import { adminComplaints } from './areas/admin-complaints';
import { adminEmail } from './areas/admin-email';
import { adminOverview } from './areas/admin-overview';
import { adminQualityAccess } from './areas/admin-quality-access';
import { adminTerritories } from './areas/admin-territories';
import { adminUsers } from './areas/admin-users';
import { badge } from './areas/badge';
import { cacheWarnings } from './areas/cache-warnings';
import { callQuality } from './areas/call-quality';
import { calls } from './areas/calls';
import { complaints } from './areas/complaints';
import { confirmations } from './areas/confirmations';
import { constants } from './areas/constants';
import { contactCodes } from './areas/contact-codes';
import { contacts } from './areas/contacts';
import { envelopes } from './areas/envelopes';
import { events } from './areas/events';
import { files } from './areas/files';
import { groupDeletions } from './areas/group-deletions';
import { groupFiles } from './areas/group-files';
import { groupHistory } from './areas/group-history';
import { groupInvitations } from './areas/group-invitations';
import { groups } from './areas/groups';
import { ideas } from './areas/ideas';
import { invitations } from './areas/invitations';
import { jointLetters } from './areas/joint-letters';
import { linkPreviews } from './areas/link-previews';
import { policies } from './areas/policies';
import { presence } from './areas/presence';
import { profiles } from './areas/profiles';
import { recovery } from './areas/recovery';
import { secureDevices } from './areas/secure-devices';
import { secureFiles } from './areas/secure-files';
import { secureRelay } from './areas/secure-relay';
import { secureVideo } from './areas/secure-video';
import { stories } from './areas/stories';
import { streamedVideo } from './areas/streamed-video';
import { supportDesk } from './areas/support-desk';
import { supportLetters } from './areas/support-letters';
import type { Area } from './ground/server';

/** Everything the server does. A new area is one file and one entry here. */
export const areas: readonly Area[] = [
  accounts,
  confirmations,
  recovery,
  contacts,
  contactCodes,
  invitations,
  profiles,
  envelopes,
  presence,
  calls,
  callQuality,
  files,
  streamedVideo,
  groups,
  groupInvitations,
  groupHistory,
  groupFiles,
  groupDeletions,
  complaints,
  supportDesk,
  cacheWarnings,
  jointLetters,
  supportLetters,
  stories,
  secureDevices,
  secureRelay,
  secureFiles,
  secureVideo,
  badge,
  policies,
  adminUsers,
  adminTerritories,
  adminQualityAccess,
  adminComplaints,
  adminBroadcasts,
  adminAgreements,
  adminOverview,
  adminEmail,
  ideas,
  linkPreviews,
  events,
  constants,
];
