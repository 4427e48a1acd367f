import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { type FieldGroup, mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import {
  getPortForwardInternal,
  listPortForwardsInternal,
  type PortForwardRule,
  writePortForward,
} from './port-forward-records.ts';

/** Without `autoStart` or `protocol` the stored ones stay; all else is taken from here alone. */
export type PortForwardInput = Pick<PortForwardRule, 'name' | 'type' | 'hostId'> & {
  [Field in keyof Omit<PortForwardRule, 'createdAt' | 'updatedAt'>]?: PortForwardRule[Field] | undefined;
};

/** The last saved first. */
export async function listPortForwards(): Promise<PortForwardRule[]> {
  return listPortForwardsInternal(await openVelmoraDatabase());
}

export async function getPortForward(id: string): Promise<PortForwardRule | null> {
  return getPortForwardInternal(await openVelmoraDatabase(), id);
}

const togetherInRule: FieldGroup<PortForwardInput>[] = [
  ['type', 'protocol', 'proxyProtocol', 'listenHost', 'localPort', 'remoteHost', 'remotePort'],
  ['hostId', 'assetName', 'assetDescription'],
];

/** Creates a rule, or changes the one with the input's id. For `opened` see `mergeEdit`. */
export const savePortForward = localDataMutation(
  async (handle, given: PortForwardInput, opened?: Opened<PortForwardInput>): Promise<PortForwardRule> => {
    const stored = given.id ? await getPortForwardInternal(handle, given.id) : null;
    const input = mergeEdit(stored, opened, given, togetherInRule);
    const { protocol, proxyProtocol, assetName, assetDescription, listenHost, ...kept } = stored ?? {};
    const isDynamic = input.type === 'dynamic';
    const now = Date.now();
    const rule: PortForwardRule = {
      ...kept,
      id: stored?.id || input.id || createVelmoraId(),
      name: input.name.trim(),
      type: input.type,
      ...(isDynamic
        ? { proxyProtocol: input.proxyProtocol ?? 'socks5' }
        : { protocol: input.protocol || protocol || 'tcp' }),
      hostId: input.hostId.trim(),
      ...trimmed('assetName', input.assetName),
      ...trimmed('assetDescription', input.assetDescription),
      autoStart: input.autoStart ?? stored?.autoStart ?? false,
      ...trimmed('listenHost', input.listenHost),
      localPort: input.localPort ?? 0,
      remoteHost: isDynamic ? '' : (input.remoteHost?.trim() ?? ''),
      remotePort: isDynamic ? 0 : (input.remotePort ?? 0),
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    await writePortForward(handle, rule);
    return rule;
  },
);

export const deletePortForward = localDataMutation(async (handle, id: string): Promise<void> => {
  await handle.run('DELETE FROM port_forwards WHERE id = ?', [id]);
});

/** A text without content is left out of the record. */
function trimmed<Name extends string>(name: Name, value: string | undefined): { [Key in Name]?: string } {
  const text = value?.trim();
  return text ? ({ [name]: text } as { [Key in Name]: string }) : {};
}
