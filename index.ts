// The first import: ciphers take their random source while they load.
import './src/platform/install-random';
// A page that is loaded anew can still have entries that "back" has to skip.
import './src/platform/back-request';
import { registerRootComponent } from 'expo';
import { galleryPage } from '@/app/gallery/gallery';
import { AndroidApplicationRoot } from '@/app/start/application-root';
import { provideProcessServices } from '@/app/start/process-services';

provideProcessServices();
registerRootComponent(galleryPage() ?? AndroidApplicationRoot);
