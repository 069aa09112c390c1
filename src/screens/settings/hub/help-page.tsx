import type { ReactNode } from 'react';
import { SupportButton } from './support-button';

let helpTopics = (): ReactNode => null;

/** `draw` gives what people can read about the app. */
export function provideHelp(draw: () => ReactNode): void {
  helpTopics = draw;
}

export function HelpPage() {
  return (
    <>
      <SupportButton />
      {helpTopics()}
    </>
  );
}
