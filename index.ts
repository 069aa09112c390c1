import { registerRootComponent } from 'expo';
import { galleryPage } from '@/app/gallery/gallery';
import { App } from '@/app/start/app';

registerRootComponent(galleryPage() ?? App);
