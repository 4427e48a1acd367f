import type { SyncCalls, SyncCipherCalls, SyncRuleCalls } from '#contract/ssh/sync.ts';
import { createSyncCipher, type SyncCipher } from './cipher.ts';
import { checkLogo, planLogos } from './logos.ts';
import { mergeSnapshots } from './merge/merge-snapshots.ts';
import type { PlaceMeans } from './places/open-place.ts';
import { createTransportCalls } from './transport-calls.ts';

export function createSyncCalls(locate: PlaceMeans['locate']): SyncCalls & { closePlaces(): void } {
  const cipher = createSyncCipher();
  return {
    ...createTransportCalls({ locate }),
    ...createCipherCalls(cipher),
    ...createRuleCalls(cipher),
  };
}

function createCipherCalls(cipher: SyncCipher): SyncCipherCalls {
  return {
    encryptSyncData: cipher.encrypt,
    decryptSyncData: cipher.decrypt,
    encryptSyncAsset: cipher.encrypt,
    decryptSyncAsset: cipher.decrypt,
    newSyncPassphraseCheck: (password) => cipher.encrypt(password, ''),
    verifySyncPassphraseCheck: async (password, check) => void (await cipher.decrypt(password, check)),
    clearSyncKeyCache: async () => cipher.forgetKeys(),
  };
}

function createRuleCalls(cipher: SyncCipher): SyncRuleCalls {
  return {
    mergeSyncSnapshots: async (past, local, remote, choices) => mergeSnapshots(past, local, remote, choices),
    planSyncAssetUploads: async (current, previous, password) =>
      planLogos(current, previous, password, cipher),
    validateSyncAssetLogo: async (logo, content) => checkLogo(logo, content),
  };
}
