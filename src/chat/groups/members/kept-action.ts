import type { UnknownRecord } from '@/basics/record-checks';
import type { GroupHub } from '../hub/group-hub';
import { changeRecord } from '../storage/sealed-record';

/** Notes an action before it begins, so that another attempt goes on with the same one. Gives what is noted. */
export async function keepAction<Action extends object>(
  hub: GroupHub,
  key: string,
  fresh: Action,
  isSame: (stored: UnknownRecord) => boolean,
): Promise<Action> {
  let action = fresh;
  await changeRecord(hub.storage, key, hub.identity, stored => {
    hub.assertOpen();
    if (stored === undefined) return fresh;
    if (!isSame(stored as UnknownRecord)) throw new Error('Повреждено сохранённое действие общего чата.');
    action = stored as Action;
    return stored;
  });
  hub.assertOpen();
  return action;
}

/** The action is done, unless another one has taken its place. */
export async function forgetAction(hub: GroupHub, key: string, isSame: (stored: UnknownRecord) => boolean) {
  await changeRecord(hub.storage, key, hub.identity, stored => {
    return stored !== undefined && isSame(stored as UnknownRecord) ? undefined : stored;
  });
}
