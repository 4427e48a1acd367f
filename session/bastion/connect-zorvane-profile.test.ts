/*
 * Plays the whole sign-in at a bastion against a lab server and checks which profile ends up
 * stored. One host core, one lab instance and one `tamper` hook are shared by the tests, so
 * `beforeEach` puts the hook, the account, the recorded requests and the stored settings back. The
 * browser is played by `open`: it reads callback and state from the page's address, builds the way
 * back with the lab's token, lets `tamper` change it and hands it to the core. The last test needs
 * only the platform's device name.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { answerHost } from '#core/answer-host.host.ts';
import { saveCredential } from '#core/credentials/credential-store.host.ts';
import { generateManagedSSHKey } from '#core/credentials/ssh-key-tools.ts';
import { shownLive } from '#core/local-data/edit-conflict.ts';
import { followPageRequests } from '#core/page-requests.ts';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { type LabInstance, makeCertificates, startLabInstance } from '#lab/lab-instance.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform, platform } from '#platform/platform.ts';
import { connectZorvaneProfile, saveConnectedZorvaneProfile } from './connect-zorvane-profile.ts';
import { defaultManagedKeyName } from './managed-key.ts';
import { saveZorvaneProfile } from './save-zorvane-profile.ts';
import { chooseInstanceHere, getZorvaneSettings } from './stored-zorvane-settings.ts';
import { normalizeZorvaneProfile, type ZorvaneProfile } from './zorvane-profile.ts';
import { updateZorvaneSettings } from './zorvane-settings-record.ts';

let folder: string;
let core: OpenHostCore;
let instance: LabInstance;
/** Changes the way back that the instance's page leads to. */
let tamper: (back: URLSearchParams) => void;

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = mkdtempSync(join(tmpdir(), 'velmora-provisioning-'));
  await makeCertificates(folder);
  instance = await startLabInstance({ certificates: folder, wantsCertificate: false });
  core = await createHostCore({ dataFolder: join(folder, 'data') });
  // Plays page and user at once. An address without a callback makes `new URL('')` throw, so the
  // sign-in fails instead of waiting.
  const open = async (address: string, done: AbortSignal) => {
    const asked = new URL(address).searchParams;
    const back = new URL(asked.get('callback') ?? '');
    back.search = `state=${asked.get('state')}&token=${instance.access.token}`;
    tamper(back.searchParams);
    // A way back that nobody claims ends the visit here, as when the user closes the page. The
    // case with the forged state relies on this to end as cancelled.
    if (!core.signInBrowser.takeReturn(back)) return;
    // A claimed page stays open until the app itself is done with it.
    await new Promise<void>((closed) => done.addEventListener('abort', () => closed()));
  };
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
  followPageRequests({ open, answer: answerHost });
});
// The core goes first: its data lies inside the folder that is removed last.
afterAll(async () => {
  await core.close();
  instance.close();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  tamper = () => {};
  // The blanks are deliberate: the first test expects the stored account name to be `ada`.
  instance.account = { username: ' ada ' };
  instance.requests.length = 0;
  await updateZorvaneSettings(() => ({ activeProfileId: '', profiles: [] }));
});

/**
 * The doubled slash and the fixed id `new` go through every connection made here. Without a name
 * or SSH host, both have to come from the address.
 */
const edited = (changes: Partial<ZorvaneProfile> = {}) =>
  normalizeZorvaneProfile({
    id: 'new',
    baseUrl: `${instance.access.baseUrl}//`,
    insecureSkipVerify: true,
    ...changes,
  });
/**
 * What the instance was asked since the list was last emptied, without the common start of the
 * paths.
 */
const askedFor = () => instance.requests.map(({ path }) => path.replace('/bastion/api/', ''));

test('an instance is registered with its account and key, beside what came meanwhile', async () => {
  const { privateKey } = await generateManagedSSHKey();
  const key = await saveCredential({ name: 'Key', username: '', authType: 'privateKey', privateKey });
  const other = normalizeZorvaneProfile({ id: 'other', name: 'From another device', apiToken: 'theirs' });
  // Deliberately not awaited: the next line replaces the settings while this is under way, so
  // saving has to add to a list that it did not begin with.
  const connecting = connectZorvaneProfile(edited({ credentialId: key.id }));
  await updateZorvaneSettings(() => ({ activeProfileId: 'other', profiles: [other] }));
  const { host, hostname } = new URL(instance.access.baseUrl);

  await connecting;
  const { activeProfileId, profiles } = await getZorvaneSettings();
  // An unknown id is appended, so `other` keeps the first place, while `new` becomes active
  // because `isChosen` defaults to true.
  expect([activeProfileId, profiles[0]]).toEqual(['new', other]);
  const connected = profiles[1] as ZorvaneProfile;
  expect(connected).toMatchObject({
    ...{ name: host, sshHost: hostname, sshPort: 2022, accountUsername: 'ada' },
    ...{ apiToken: instance.access.token, managedKeyFingerprint: 'SHA256:lab' },
    managedKeyName: defaultManagedKeyName('new'),
  });
  // The first request with a body is the one that registers the key; the reads before it send
  // none.
  expect(JSON.parse(instance.requests.find(({ body }) => body)?.body ?? '')).toEqual({
    name: connected.managedKeyName,
    publicKey: expect.stringMatching(/^ssh-ed25519 /),
  });

  // Who signs in again in a terminal still sees the list that he has chosen.
  await chooseInstanceHere('other');
  // Without being chosen, the save leaves this device's choice alone, and that choice outranks the
  // shared `activeProfileId`.
  await connectZorvaneProfile(connected, connected, { isChosen: false });
  expect(await getZorvaneSettings()).toMatchObject({ activeProfileId: 'other' });

  // Neither save may reach the instance: a new name keeps the credential and so the known key, and
  // an emptied credential clears the key's fields without a request.
  instance.requests.length = 0;
  await saveConnectedZorvaneProfile(shownLive(connected), { ...connected, name: 'Renamed' });
  await saveConnectedZorvaneProfile(shownLive(connected), { ...connected, credentialId: '' });
  const { profiles: saved } = await getZorvaneSettings();
  expect(saved[1]).toMatchObject({ managedKeyName: '', managedKeyFingerprint: '' });
  expect(askedFor()).toEqual([]);
});

test('whatever goes wrong is told, and nothing is stored', async () => {
  // The lab doesn't ask for a client certificate, yet a wrong password must already fail when the
  // instance is first reached, before any page opens.
  const wrongPassword = {
    mtlsEnabled: true,
    mtlsP12Data: readFileSync(join(folder, 'client.p12'), 'base64'),
    mtlsP12Password: 'wrong',
  };
  // Apart from the certificate, the rows follow the steps of connecting: reading the address,
  // reaching it, coming back from the page, reading the account, registering the key.
  const cases: [profile: Partial<ZorvaneProfile>, back: typeof tamper, reason: string][] = [
    [{ baseUrl: 'bastion.test' }, () => {}, 'errors:zorvane.invalidServiceUrl'],
    [{ baseUrl: 'ftp://bastion.test' }, () => {}, 'errors:zorvane.serviceUrlHttp'],
    // Nobody is led to a page that nothing serves.
    [{ baseUrl: 'http://127.0.0.1:1' }, () => expect.unreachable(), 'ECONNREFUSED'],
    [{}, (back) => back.set('error', 'no'), 'errors:zorvane.authDenied'],
    [{}, (back) => back.set('token', ' '), 'errors:zorvane.authTokenMissing'],
    // A forged way back reaches nobody; here the user then gives up.
    [{}, (back) => back.set('state', 'guessed'), 'errors:zorvane.authCancelled'],
    [{}, () => (instance.account = {}), 'errors:zorvane.accountUsernameMissing'],
    [{ credentialId: 'gone' }, () => {}, 'errors:zorvane.credentialPrivateKeyMissing'],
    [wrongPassword, () => {}, 'certificate password wrong'],
  ];
  for (const [changes, back, reason] of cases) {
    // One row empties the account from within its hook, so each row starts with a full one.
    instance.account = { username: 'ada' };
    tamper = back;
    // Soft, so that one failing row doesn't hide those after it.
    await expect.soft(connectZorvaneProfile(edited(changes))).rejects.toThrow(reason);
  }
  // Deleted while the instance took the key.
  const saving = saveZorvaneProfile(edited({ credentialId: 'gone' }), null);
  // The credential is looked up inside the settings update, so the rejection leaves the list as it
  // was. The check below covers this save and all rows above.
  await expect(saving).rejects.toThrow('errors:ssh.credentialInvalid');
  expect((await getZorvaneSettings()).profiles).toEqual([]);
});

test('a key is named after the device in plain letters', () => {
  const { device } = platform();
  // In the last row the blank becomes a hyphen, giving 65 characters; the cut to 64 leaves the
  // hyphen at the end, and it is then dropped, so 63 remain. The Chinese name shrinks to nothing,
  // so the profile's id takes its place.
  const names: [device: string, key: string][] = [
    ['velmora Pixel', 'Velmora Pixel'],
    ['My Phone (2)', 'Velmora My-Phone-2'],
    ['手机', 'Velmora id'],
    [`${'x'.repeat(63)} y`, `Velmora ${'x'.repeat(63)}`],
  ];
  for (const [name, key] of names) {
    device.name = name;
    expect.soft(defaultManagedKeyName('id')).toBe(key);
  }
});
