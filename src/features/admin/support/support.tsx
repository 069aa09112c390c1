import { useState } from 'react';
import { AdminModeration } from '../moderation/moderation';
import type { AdminSectionProps } from '../section-props';
import { SupportPage } from './support-page';

/** The requests of people, and the way from there to the complaints. */
export function AdminSupport({ client, onBack, backRef }: AdminSectionProps) {
  const [isModerating, setModerating] = useState(false);
  if (isModerating) {
    return <AdminModeration client={client} onBack={() => setModerating(false)} backRef={backRef} />;
  }
  return <SupportPage client={client} onBack={onBack} onModeration={() => setModerating(true)} backRef={backRef} />;
}
