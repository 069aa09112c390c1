import { registerRootComponent } from 'expo';
import { App } from '@/app/start/app';

registerRootComponent(App);
