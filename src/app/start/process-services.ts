export { provideServices as provideProcessServices } from './services';
