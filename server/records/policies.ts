/*
 * Describes five server settings as plain data: each pairs a name with a first value and the
 * function that checks a new one. Nothing here reads or stores them. Four hand over a shared
 * parser as it is, and only the one for invitations wraps its parser to refuse links that aren't
 * web addresses.
 */
import { type CallRoutingPolicy, parseCallRoutingPolicy } from '@/net/api/records/call-routing';
import { type NativeInvitationSettings, parseNativeInvitations } from '@/net/api/records/install-invitations';
import { type MediaQualitySettings, parseMediaQualitySettings } from '@/net/api/records/media-quality';
import { DEFAULT_QUALITY_LIMITS, parseQualityLimits, type QualityLimits } from '@/net/api/records/quality-access';
import { DEFAULT_STORY_QUALITY, parseStoryQuality, type StoryQuality } from '@/net/api/records/story-quality';
import { Refusal } from '../ground/refusal';
import type { ServerSetting } from './server-settings';

/** How photos and videos leave devices for a chat. An original photo would tell where it was taken. */
export const mediaPolicy: ServerSetting<MediaQualitySettings> = {
  name: 'media-policy',
  first: { version: 1, revision: 1, photo: 'high', video: 'original' },
  parse: parseMediaQualitySettings,
};

export const storyPolicy: ServerSetting<StoryQuality> = {
  name: 'story-policy',
  first: DEFAULT_STORY_QUALITY,
  parse: parseStoryQuality,
};

export const callRouting: ServerSetting<CallRoutingPolicy> = {
  name: 'call-routing',
  first: { version: 1, revision: 1, routing: 'direct-preferred' },
  parse: parseCallRoutingPolicy,
};

export const qualityLimits: ServerSetting<QualityLimits> = {
  name: 'quality-limits',
  first: DEFAULT_QUALITY_LIMITS,
  parse: parseQualityLimits,
};

/** Where people get the app whom somebody invites. Without a link it is the app for browsers of this server. */
export const nativeInvitations: ServerSetting<NativeInvitationSettings> = {
  name: 'native-invitations',
  first: {
    version: 1,
    revision: 1,
    enabled: false,
    messageRu: '',
    messageEn: '',
    appStoreUrl: '',
    googlePlayUrl: '',
    invitationUrl: '',
    invitationUrlEn: '',
  },
  // The shared parser runs first, so the loop can count on both fields being there. Either bad
  // link refuses the whole setting.
  parse(value) {
    const settings = parseNativeInvitations(value);
    for (const link of [settings.invitationUrl, settings.invitationUrlEn]) {
      if (link !== '' && !isWebAddress(link)) throw new Refusal(400, 'Укажите ссылку целиком, начиная с https://.');
    }
    return settings;
  },
};

function isWebAddress(link: string): boolean {
  // The order matters: new URL throws on text that canParse rejects, such as a bare host name. A
  // mailto: address does parse, but its protocol, which includes the colon, fails the pattern.
  return link.length <= 1000 && URL.canParse(link) && /^https?:$/.test(new URL(link).protocol);
}
