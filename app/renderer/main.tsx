import '@fontsource-variable/inter';
import { boot } from './shell/boot';

boot();
