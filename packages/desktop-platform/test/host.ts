// A host of its own process, for the test that kills it: tells "ready" when its window shows the page.
import { OPEN_BRIDGE, startPlatform } from './start';

const userDataPath = process.argv[2]!;
const platform = await startPlatform({
  userDataPath,
  headless: process.argv[3] !== 'headed',
  exit: process.exit,
});
const window = platform.windows.create({
  width: 900,
  height: 600,
  backgroundColor: '#17163f',
  show: true,
  titleBar: 'overlay',
  bridgeScript: OPEN_BRIDGE,
});
await window.loadPage('index.html');
console.log('ready');
