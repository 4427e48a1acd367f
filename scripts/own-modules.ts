import { realpathSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

const places = ['..', '../node_modules'].map(
  (folder) => `${pathToFileURL(realpathSync(join(import.meta.dirname, folder)))}/`,
);

/** Node.js looks for what is missing here in the folders above, too, where other users may have put their own code. */
registerHooks({
  resolve(specifier, context, findModule) {
    const found = findModule(specifier, context);
    if (!found.url.startsWith('file:') || places.some((place) => found.url.startsWith(place))) return found;
    throw Object.assign(new Error(`Velmora has no module "${specifier}".`), { code: 'MODULE_NOT_FOUND' });
  },
});
