import {
  isExactRecord,
  isHex,
  isIdentifier,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  isTime,
  LATEST_TIME,
  type UnknownRecord,
} from '@/basics/record-checks';
import { shownName } from '@/core/formats/plain-name';
import { isModestPicture } from '@/core/formats/profile-fields';
import { type ProfileCover, parseProfileCover } from '@/core/formats/special-content';

/** In effect no limit. */
export const GROUP_MAX_MEMBERS = Number.MAX_SAFE_INTEGER;
/** How many messages of a group the chat screen keeps the geometry of media for. */
export const GROUP_VISIBLE_HISTORY_LIMIT = 2000;
/** The most markers of cleared or hidden messages that one group history keeps. */
export const GROUP_DELETION_MARKER_LIMIT = 20_000;
/** Notices of people who left are shown this long. */
export const GROUP_MEMBERSHIP_NOTICE_MAX_AGE = 30 * 86_400_000;

const NAME_LIMIT = 80;
const MOST_NOTICES = 32;
const PICTURE_LIMIT = 90_000;

export type GroupMember = {
  publicKey: string;
  name: string;
  role: 'admin' | 'member';
  /** The member's membership: who leaves and returns gets a new one. Messages are sealed to key and epoch. */
  epoch: string;
  colorIndex: number;
  joinedAt: number;
  /** A data URL, or the empty text for no picture. */
  photo?: string;
  cover?: ProfileCover;
};

export type PendingGroupMember = {
  publicKey: string;
  name: string;
  invitedAt: number;
  /** Of the membership that begins when they join. Earlier servers don't say it. */
  epoch?: string;
};

export type MembershipNotice = { id: string; kind: 'left' | 'removed'; name: string; time: number };

/** How far the secure protection of a group is, as this device knows it. */
export type GroupSecureLifecycle = {
  room: string;
  state: 'active' | 'leaving' | 'left' | 'closing' | 'closed';
  operationId?: string;
  seq?: number;
};

export type Group = {
  id: string;
  title: string;
  description: string;
  revision: number;
  createdAt: number;
  updatedAt: number;
  /** The own relation to the group. */
  state: 'active' | 'left' | 'removed' | 'deleted';
  members: GroupMember[];
  pendingMembers?: PendingGroupMember[];
  membershipNotices?: MembershipNotice[];
  /** The group talks about one shared card. */
  purpose?: { kind: 'together'; tool: 'point' | 'surprise'; cardId: string; creator: string };
  /** A data URL, or the empty text for no picture. */
  photo?: string;
  wallpaperRevision?: number;
  hasWallpaper?: boolean;
  coverRevision?: number;
  hasCover?: boolean;
  secureLifecycle?: GroupSecureLifecycle;
  /** On this device. */
  muted?: boolean;
};

/** 32 hex; unlike keys, ids of groups, epochs and messages may be zero. */
export function groupId(value: unknown): value is string {
  return isHex(value, 32);
}

export function groupKey(value: unknown): value is string {
  return isIdentifier(value, 64);
}

/** What a room for one thing is called: its title is that of the tool, in the language of whoever made it. */
export function companyOf(people: readonly Pick<GroupMember, 'publicKey' | 'name'>[], own: string): string {
  const others = people.filter(({ publicKey }) => publicKey !== own);
  return others.map(({ name }) => name).join(', ');
}

/** What the user reads as the name of a group. */
export function groupTitle({ title, purpose, members }: Group, own: string): string {
  return (purpose && companyOf(members, own)) || title;
}

/** The membership of a person in a group; nothing for somebody who isn't in it. */
export function memberEpoch({ members }: Pick<Group, 'members'>, publicKey: string): string | undefined {
  return members.find(member => member.publicKey === publicKey)?.epoch;
}

/** A person in one membership, which a message is sealed for. */
export type Stay = Pick<GroupMember, 'publicKey' | 'epoch'>;

export type GroupPeople = {
  readonly members: readonly Stay[];
  readonly pendingMembers?: readonly (Pick<Stay, 'publicKey'> & Partial<Stay>)[];
};

/** Who gets what is written now with their joining. */
export function invitedTo({ pendingMembers = [] }: GroupPeople): Stay[] {
  return pendingMembers.flatMap(({ publicKey, epoch }) => (epoch ? { publicKey, epoch } : []));
}

/** Whom a message of now is for. */
export const groupAudience = (group: GroupPeople): readonly Stay[] => [...group.members, ...invitedTo(group)];

/** The own part in the group goes on, and isn't about to end either. */
export function isGroupActive({ state, secureLifecycle }: Pick<Group, 'state' | 'secureLifecycle'>): boolean {
  return state === 'active' && (!secureLifecycle || secureLifecycle.state === 'active');
}

/** Members that are unknown here stay, such as marks of this device. Pictures that `known` has as well aren't checked again. */
export function parseGroup(value: unknown, known?: Group): Group {
  const damaged = () => new Error('Неверные данные общего чата.');
  if (!isRecord(value) || !isSummary(value)) throw damaged();
  const { purpose, photo, members, pendingMembers, membershipNotices } = value;
  if (purpose !== undefined && !isPurpose(purpose)) throw new Error('Неверное назначение общего чата.');
  const groupPhoto = parsePhoto(photo, known?.photo, /^data:image\/jpeg;base64,/, 'Неверное фото чата.');
  if (!isPictureState(value.wallpaperRevision, value.hasWallpaper)) throw new Error('Invalid chat wallpaper.');
  if (!isPictureState(value.coverRevision, value.hasCover)) throw new Error('Неверная обложка профиля.');

  const keys = new Set<unknown>();
  const colors = new Set<unknown>();
  const knownPhotos = new Map(known?.members.map(member => [member.publicKey, member.photo]));
  const group = {
    ...value,
    title: shownName(value.title) || '…',
    members: members.map(one => parseMember(one, keys, colors, knownPhotos)),
  } as Group;
  if (groupPhoto !== undefined) group.photo = groupPhoto;
  const isActive = value.state === 'active';
  if (pendingMembers !== undefined) {
    if (
      !Array.isArray(pendingMembers) ||
      pendingMembers.length + members.length > GROUP_MAX_MEMBERS ||
      (pendingMembers.length > 0 && !isActive)
    ) {
      throw new Error(WRONG_MEMBERS);
    }
    group.pendingMembers = pendingMembers.map(member => parsePendingMember(member, keys));
  }
  if (membershipNotices !== undefined) {
    if (
      !Array.isArray(membershipNotices) ||
      membershipNotices.length > MOST_NOTICES ||
      (membershipNotices.length > 0 && !isActive) ||
      !membershipNotices.every(isNotice) ||
      new Set(membershipNotices.map(notice => notice.id)).size !== membershipNotices.length
    ) {
      throw damaged();
    }
    group.membershipNotices = membershipNotices.map(notice => ({ ...notice, name: shownName(notice.name) }));
  }
  if (value.secureLifecycle) group.secureLifecycle = parseGroupSecureLifecycle(value.secureLifecycle);
  return group;
}

export function parseGroupSecureLifecycle(value: unknown): GroupSecureLifecycle {
  if (
    !isExactRecord(value, ['room', 'state'], ['operationId', 'seq']) ||
    !isIdentifier(value.room, 64) ||
    !isOneOf(value.state, ['active', 'leaving', 'left', 'closing', 'closed']) ||
    !(value.operationId === undefined || isHex(value.operationId, 32)) ||
    !(value.seq === undefined || isIntegerWithin(value.seq, 1))
  ) {
    throw new Error('Неверное состояние защиты общего чата.');
  }
  return { ...value } as GroupSecureLifecycle;
}

const WRONG_MEMBERS = 'Неверные участники общего чата.';

function isSummary(value: UnknownRecord): value is UnknownRecord & { title: string; members: unknown[] } {
  return (
    groupId(value.id) &&
    isTextWithin(value.title, 1, NAME_LIMIT) &&
    value.title.trim() !== '' &&
    isTextWithin(value.description, 0, 500) &&
    isIntegerWithin(value.revision, 1) &&
    isTime(value.createdAt) &&
    isTime(value.updatedAt) &&
    isOneOf(value.state, ['active', 'left', 'removed', 'deleted']) &&
    Array.isArray(value.members) &&
    value.members.length <= GROUP_MAX_MEMBERS
  );
}

function isPurpose(value: unknown): boolean {
  return (
    isExactRecord(value, ['kind', 'tool', 'cardId', 'creator']) &&
    value.kind === 'together' &&
    (value.tool === 'point' || value.tool === 'surprise') &&
    isHex(value.cardId, 32) &&
    groupKey(value.creator)
  );
}

function isPicture(value: unknown, prefix: RegExp): value is string {
  if (value === '') return true;
  if (typeof value !== 'string' || value.length >= PICTURE_LIMIT || !prefix.test(value)) return false;
  return /^[A-Za-z0-9+/]+={0,2}$/.test(value.slice(value.indexOf(',') + 1));
}

/** A picture that could fill the memory is left out: one member's must not take the group from all others. */
function parsePhoto(photo: unknown, known: string | undefined, prefix: RegExp, failure: string): string | undefined {
  if (photo === undefined) return undefined;
  if (photo === known) return known;
  if (!isPicture(photo, prefix)) throw new Error(failure);
  return photo && isModestPicture(photo) ? photo : '';
}

/** The revision of a picture that is fetched by itself, and whether there is one. */
function isPictureState(revision: unknown, has: unknown): boolean {
  return (revision === undefined || isIntegerWithin(revision, 0)) && (has === undefined || typeof has === 'boolean');
}

function parseMember(
  value: unknown,
  keys: Set<unknown>,
  colors: Set<unknown>,
  knownPhotos: ReadonlyMap<string, string | undefined>,
): GroupMember {
  if (
    !isRecord(value) ||
    !groupKey(value.publicKey) ||
    keys.has(value.publicKey) ||
    !isTextWithin(value.name, 0, NAME_LIMIT) ||
    (value.role !== 'admin' && value.role !== 'member') ||
    !groupId(value.epoch) ||
    !isIntegerWithin(value.colorIndex, 0) ||
    colors.has(value.colorIndex) ||
    !isTime(value.joinedAt)
  ) {
    throw new Error(WRONG_MEMBERS);
  }
  const known = knownPhotos.get(value.publicKey);
  const photo = parsePhoto(value.photo, known, /^data:image\/(jpeg|png|webp);base64,/, 'Неверное фото участника.');
  keys.add(value.publicKey);
  colors.add(value.colorIndex);
  const member = { ...value, name: shownName(value.name) } as GroupMember;
  if (photo !== undefined) member.photo = photo;
  // The clock of one member must not make the whole list unreadable: covers may lie in the future here.
  if (value.cover !== undefined) member.cover = parseProfileCover(value.cover, Number.POSITIVE_INFINITY);
  return member;
}

function parsePendingMember(value: unknown, keys: Set<unknown>): PendingGroupMember {
  if (
    !isRecord(value) ||
    !groupKey(value.publicKey) ||
    keys.has(value.publicKey) ||
    !isTextWithin(value.name, 0, NAME_LIMIT) ||
    !isTime(value.invitedAt) ||
    !(value.epoch === undefined || groupId(value.epoch))
  ) {
    throw new Error(WRONG_MEMBERS);
  }
  keys.add(value.publicKey);
  const { publicKey, name, invitedAt, epoch } = value;
  return { publicKey, name: shownName(name), invitedAt, ...(epoch !== undefined && { epoch }) };
}

function isNotice(value: unknown): value is MembershipNotice {
  return (
    isRecord(value) &&
    isHex(value.id, 32) &&
    (value.kind === 'left' || value.kind === 'removed') &&
    isTextWithin(value.name, 0, NAME_LIMIT) &&
    isIntegerWithin(value.time, 0, LATEST_TIME)
  );
}
