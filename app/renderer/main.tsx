import '@fontsource-variable/inter';
import { boot } from './shell/session/boot';

boot();
