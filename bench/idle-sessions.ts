// A host of its own, so that its memory can be read: node idle-sessions.ts PORT

import { setTimeout as pause } from 'node:timers/promises';
import { createLabEngine } from '#lab/lab-engine.ts';
import { openLinkedHost } from './linked-host.ts';

const port = process.argv[2] ?? '';
const host = await openLinkedHost();
const { open } = createLabEngine();
for (let session = 0; session < 20; session++) await open(port);
await pause(3000);
console.log(process.memoryUsage.rss() / 1e6);
await host.close();
process.exit();
