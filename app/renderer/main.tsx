import '@fontsource-variable/inter';
import { boot } from './core/boot';

boot();
