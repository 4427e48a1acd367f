// Loaded before a program that derives keys from passwords again and again: `--import` this file. What such a program
// seals opens only where the same was loaded.

import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

const derive = crypto.argon2;
crypto.argon2 = (algorithm, parameters, callback) =>
  derive(algorithm, { ...parameters, memory: 8 * parameters.parallelism, passes: 1 }, callback);
syncBuiltinESMExports();
