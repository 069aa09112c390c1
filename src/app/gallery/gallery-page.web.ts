export { GalleryPage } from './page';
