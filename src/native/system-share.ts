import { findNativeModule } from './find-module';
import { systemShareStandIn } from './stand-ins/system-share';

/** The app's entry in the system's share sheet. It holds a copy of the profile's context and queues what other apps share. */
export type SystemShareModule = {
  /** Resolves once the new context (a JSON text) is held; after null no profile is. */
  setContext(context: string | null): Promise<void>;
  setAvatars?(owner: string, avatars: string): Promise<void>;
  /** A JSON list of at most 200 waiting jobs, in the order in which they are to be imported. */
  jobs(owner: string): Promise<string>;
  remove(owner: string, jobId: string): Promise<void>;
  /** Base64 of 262144 bytes, the last part shorter; null when the file is gone. */
  readPart(owner: string, jobId: string, part: number): Promise<string | null>;
  /** The sealed part as a JSON text, or nothing. */
  wirePart(owner: string, jobId: string, part: number): Promise<string | null | undefined>;
  /** A JSON list of at most 100 sent videos after `cursor`: "" or the last one's `fileId:target`. */
  mediaV2Completions?(owner: string, cursor: string): Promise<string>;
  markMediaV2Imported?(
    owner: string,
    fileId: string,
    peer: string,
    transferId: string,
    finalDigest: string,
  ): Promise<void>;
};

/** Null where the phone has no such entry. */
export function systemShareNative(): SystemShareModule | null {
  return findNativeModule<SystemShareModule>('RivuSystemShare');
}

/** Without the native entry nothing can be shared into the app: its queue is always empty. */
export function systemShareModule(): SystemShareModule {
  return systemShareNative() ?? systemShareStandIn;
}
