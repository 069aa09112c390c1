import { createListeners } from '@/basics/listeners';

type Host = { readonly token: object; readonly isModal: boolean; readonly depth: number };

/** Knows the windows that can show a running call, and which of them is in front. */
export class CallOverlayHostState {
  private hosts: readonly Host[] = [];
  private readonly listeners = createListeners();
  readonly subscribe = this.listeners.add;

  /** `depth` counts the windows that it stands in. Gives back what takes the host out again. */
  register(token: object, isModal: boolean, depth: number): () => void {
    this.change([...this.hosts, { token, isModal, depth }]);
    return () => this.change(this.hosts.filter(host => host.token !== token));
  }

  /** Of windows that stand side by side the one that was opened last. */
  readonly top = (): object | undefined =>
    this.hosts.reduce<Host | undefined>((top, host) => (top && top.depth > host.depth ? top : host), undefined)?.token;

  readonly hasModal = (): boolean => this.hosts.some(({ isModal }) => isModal);

  private change(hosts: readonly Host[]): void {
    this.hosts = hosts;
    this.listeners.notify();
  }
}
