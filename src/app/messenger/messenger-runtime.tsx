import { type ReactNode, useEffect, useState } from 'react';
import { attachMessengerRuntime } from '@/chat/personal/messenger/messenger-runtime';
import { useOwnSettings } from '@/model/contacts/use-account';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { CallPresentation } from '../calls/call-presentation';
import { Runtimes } from './runtimes';

/** Gives all screens the messenger of the open profile once that has a name, and runs what works beside them. */
export function MessengerRuntime({ children }: { children: ReactNode }) {
  const [source] = useState(() => createMessengerSource());
  const [error, setError] = useState('');
  const isEnabled = Boolean(useOwnSettings().value);
  useEffect(() => {
    if (!isEnabled) return;
    const detach = attachMessengerRuntime(state => {
      if (state.error) setError(state.error);
      source.change({ hub: state.hub });
    });
    return () => {
      detach();
      source.change({ hub: undefined });
    };
  }, [isEnabled, source]);
  return (
    <MessengerProvider value={source}>
      <CallPresentation error={error}>
        <Runtimes enabled={isEnabled} />
        {children}
      </CallPresentation>
    </MessengerProvider>
  );
}
