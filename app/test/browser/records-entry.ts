import { BrowserRecords } from '../../renderer/platform/browser/browser-records';

Object.assign(globalThis, { BrowserRecords });
