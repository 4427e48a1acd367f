import { AppError } from '#core/errors/app-error.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { hostSessions } from '#session/host-sessions.ts';
import { connectZorvaneProfile, saveConnectedZorvaneProfile } from './connect-zorvane-profile.ts';
import { instanceAssetsState } from './instance-assets.ts';
import { getZorvaneSettings } from './stored-zorvane-settings.ts';
import { loadZorvaneSSHAssets } from './zorvane-assets.host.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

// What the form of an instance does. It shows and changes every secret but the token, which stays here.

export interface OpenedZorvaneForm {
  /** Null: there is no such instance yet. */
  stored: ZorvaneProfile | null;
  /** The instance has let this app in, and told for whom. */
  isConnected: boolean;
  /** What was entered when the user went to the browser, where the form has not heard of the end yet. */
  connecting: ZorvaneProfile | null;
}

interface Connection {
  edited: ZorvaneProfile;
  /** False when it was given up here. */
  ended: Promise<boolean>;
  giveUp: AbortController;
}

/** One at a time, as the browser shows one page to the user. */
let connection: Connection | null = null;

export async function openZorvaneForm(id: string): Promise<OpenedZorvaneForm> {
  const profile = await findProfile(id);
  const known = [profile?.baseUrl, profile?.apiToken, profile?.accountUsername];
  // The last answer may be days old: the form follows what this one tells.
  if (profile) loadZorvaneSSHAssets(id).catch(() => {});
  return {
    stored: profile && { ...profile, apiToken: '' },
    isConnected: known.every((text) => text?.trim()) && !instanceAssetsState.get()[id]?.wantsSignIn,
    connecting: connection?.edited.id === id ? connection.edited : null,
  };
}

/**
 * Opens the instance's page, also when one is open: the earlier attempt is given up. Goes on without a page. Resolves to
 * false when it was given up here.
 */
export function connectFromZorvaneForm(
  edited: ZorvaneProfile,
  opened: ZorvaneProfile | null,
  isChosen = true,
): Promise<boolean> {
  connection?.giveUp.abort();
  const giveUp = new AbortController();
  const ended = connectZorvaneProfile(edited, opened, { signal: giveUp.signal, isChosen }).then(
    () => {
      if (connection === own) connection = null;
      hostSessions.reconnectNow();
      return true;
    },
    (error) => {
      if (giveUp.signal.aborted) return false;
      throw error;
    },
  );
  const own = { edited, ended, giveUp };
  connection = own;
  return ended;
}

/**
 * With all that is saved of it: the lists stay with the instance that they show. Resolves to false when it was given up
 * here.
 */
export async function signInAgain(id: string): Promise<boolean> {
  const profile = await findProfile(id);
  if (!profile) throw new AppError('errors:zorvane.instanceMissing');
  return connectFromZorvaneForm(profile, profile, false);
}

/** For a form that finds itself `connecting`. */
export async function joinZorvaneConnection(id: string): Promise<boolean> {
  if (connection?.edited.id === id) return connection.ended;
  // It has ended well since the form was opened: a failed one would still be there.
  return (await findProfile(id)) !== null;
}

/** Gives it up, or forgets what was entered once the form knows why it has failed. */
export async function leaveZorvaneConnection(id: string): Promise<void> {
  if (connection?.edited.id !== id) return;
  connection.giveUp.abort();
  connection = null;
}

/** For a connected instance whose address is still the same. */
export async function saveFromZorvaneForm(
  opened: Opened<ZorvaneProfile>,
  edited: ZorvaneProfile,
): Promise<void> {
  const apiToken = (await findProfile(edited.id))?.apiToken ?? '';
  const content = { ...opened.content, apiToken };
  await saveConnectedZorvaneProfile({ ...opened, content }, { ...edited, apiToken });
}

async function findProfile(id: string): Promise<ZorvaneProfile | null> {
  const { profiles } = await getZorvaneSettings();
  return profiles.find((profile) => profile.id === id) ?? null;
}
