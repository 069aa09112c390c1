import { defineLocationTask } from '@/chat/location/live-position';
import { provideServices } from './services';

export function provideProcessServices(): void {
  provideServices();
  defineLocationTask();
}
