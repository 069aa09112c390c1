/** The phone's own service for calls, as the messenger sees it. */
export type SystemCalls = {
  /** Whoever answers takes a ringing call at the server: until then it is held for no device. */
  readonly reserveOnAnswer: boolean;
  /** Reports an own call, unless it has ended meanwhile. Fails with a text for the user. */
  begin(session: string, peer: string, name: string, video: boolean): Promise<void>;
  /** Brings the service in line with the calls of the messenger. */
  sync(): void;
  close(): void;
};

/** A call that the phone's call service has ended by itself. */
export type NativeCallTerminal = {
  /** The profile, and the run of the app, whose call it was. */
  readonly owner: string;
  readonly instance: string;
  readonly session: string;
  readonly peer: string;
  /** As "ended" or "declined". */
  readonly terminalReason: string;
  readonly incoming?: boolean;
  readonly video?: boolean;
};

/** Calls are shown and answered in the app alone. */
export const systemCalls = (): SystemCalls => ({
  reserveOnAnswer: true,
  begin: async () => {},
  sync() {},
  close() {},
});
