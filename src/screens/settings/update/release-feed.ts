import { followWithin } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import { RIVU_INSTALL_ORIGIN, RIVU_RELEASE_FEED } from '@/net/deployment';
import { plainFetch } from '@/platform/http';

/** Both are texts: "v178" and "196". */
export type NativeRelease = { readonly version: string; readonly build: string };

const LONGEST_WAIT_MS = 7000;
const LONGEST_FEED = 16_384;

/** The processor types that have a download of their own. */
const ANDROID_RELEASE_ABIS = ['arm64-v8a', 'armeabi-v7a', 'x86_64', 'x86'];

function isRelease(value: unknown): value is NativeRelease {
  return (
    isRecord(value) &&
    Object.keys(value).length === 2 &&
    typeof value.version === 'string' &&
    /^v[1-9]\d{0,8}$/.test(value.version) &&
    typeof value.build === 'string' &&
    /^[1-9]\d{0,8}$/.test(value.build)
  );
}

/** The release for Android; nothing when any part of the feed isn't as it must be. */
export function androidRelease(feed: unknown): NativeRelease | undefined {
  if (!isRecord(feed) || Object.keys(feed).length !== 3 || feed.v !== 1) return undefined;
  const { ios, android } = feed;
  return isRelease(ios) && isRelease(android) ? { version: android.version, build: android.build } : undefined;
}

export function nativeReleaseIsNewer(current: NativeRelease, candidate: NativeRelease): boolean {
  const version = ({ version }: NativeRelease) => Number(version.slice(1));
  return Number(candidate.build) > Number(current.build) && version(candidate) >= version(current);
}

/** Fails when the site doesn't answer in time, or with anything but a feed. */
export async function loadNativeRelease(signal: AbortSignal): Promise<NativeRelease> {
  const { controller, close } = followWithin(LONGEST_WAIT_MS, signal);
  try {
    const response = await plainFetch(RIVU_RELEASE_FEED, {
      headers: { Accept: 'application/json', 'Cache-Control': 'no-cache' },
      credentials: 'omit',
      redirect: 'error',
      signal: controller.signal,
    });
    const length = response.headers.get('content-length');
    const isFeed =
      response.status === 200 &&
      /^application\/json(;|$)/i.test(response.headers.get('content-type') ?? '') &&
      (length === null || (/^\d{1,6}$/.test(length) && Number(length) <= LONGEST_FEED));
    const text = isFeed ? await response.text() : '';
    const release = text.length <= LONGEST_FEED ? androidRelease(JSON.parse(text)) : undefined;
    if (!release) throw new Error('INVALID_NATIVE_RELEASE_RESPONSE');
    return release;
  } finally {
    close();
  }
}

/** Where the site offers the app for a phone that names these processor types, best first. */
export function androidReleasePage(abis: readonly string[] = []): string {
  const abi = abis.find(name => ANDROID_RELEASE_ABIS.includes(name));
  return `${RIVU_INSTALL_ORIGIN}/android${abi ? `?abi=${abi}` : ''}`;
}
