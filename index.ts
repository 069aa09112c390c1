// The first import: ciphers take their random source while they load.
import './src/platform/install-random';
import { registerRootComponent } from 'expo';
import { galleryPage } from '@/app/gallery/gallery';
import { AndroidApplicationRoot } from '@/app/start/application-root';
import { provideServices } from '@/app/start/services';

provideServices();
registerRootComponent(galleryPage() ?? AndroidApplicationRoot);
