// Starts an S3 server: s3.mjs KIND PACKAGES PORT FOLDER
import { randomUUID } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';

const [kind, packages, port, folder] = process.argv.slice(2);
const load = (file) => import(pathToFileURL(`${packages}/node_modules/${file}`));

if (kind === 's3') {
  const { default: S3rver } = await load('@20minutes/s3rver/lib/s3rver.js');
  const { default: Store } = await load('@20minutes/s3rver/lib/stores/filesystem.js');
  const { putContent } = Store.prototype;
  // It writes over the old object: a reader would get half of one, and a broken upload would leave that behind.
  Store.prototype.putContent = async function (path, content) {
    const draft = `${path}.${randomUUID()}`;
    try {
      const result = await putContent.call(
        this,
        draft,
        Buffer.isBuffer(content) ? Readable.from([content]) : content,
      );
      await rename(draft, path);
      return result;
    } finally {
      await rm(draft, { force: true });
    }
  };
  // It removes a folder that looked empty, with all that has come into it since.
  Store.prototype.deleteObject = async function (bucket, key) {
    const parts = ['object', 'object.md5', 'metadata.json'];
    await Promise.all(parts.map((part) => rm(this.getResourcePath(bucket, key, part), { force: true })));
  };
  const address = { address: '127.0.0.1', port: Number(port) };
  await new S3rver({ ...address, directory: folder, configureBuckets: [{ name: 'test' }] }).run();
} else {
  const { buildApp } = await load('fauxqs/dist/app.js');
  // On its own it would listen on every address.
  await buildApp({ logger: false }).listen({ host: '127.0.0.1', port: Number(port) });
  await fetch(`http://127.0.0.1:${port}/test`, { method: 'PUT' });
}
