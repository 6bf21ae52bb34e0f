/*
 * Makes both imported classes global, within reach of scripts in the page.
 */
import { BrowserCryptoStore } from '../../renderer/platform/browser/browser-crypto-store';
import { BrowserRecords } from '../../renderer/platform/browser/browser-records';

Object.assign(globalThis, { BrowserCryptoStore, BrowserRecords });
