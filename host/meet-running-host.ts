import { showRunningHost } from './running-host.ts';
import { chosenDataFolder } from './system-folders.ts';

// For `./start`, before it changes what a running host is made of. Fails where there is none.
process.exitCode = (await showRunningHost(chosenDataFolder())) ? 0 : 1;
