// Loaded before a program that derives keys from passwords again and again: `--import` this file. What such a program
// seals opens only where the same was loaded.

import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

crypto.argon2 = (algorithm, parameters, callback) => {
  const memory = 8 * parameters.parallelism;
  callback(null, crypto.argon2Sync(algorithm, { ...parameters, memory, passes: 1 }));
};
syncBuiltinESMExports();
