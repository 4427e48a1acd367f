/*
 * Finds the names of stored records of seven kinds by reading all their lists and keeping the
 * wanted ids. An id that is stored nowhere is simply absent from the result, so callers must
 * expect gaps.
 */
import { listCredentials } from '#core/credentials/credential-store.host.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray } from '#core/hosts/host-group-tree.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { listNetworkProxies } from '#core/network-proxies/network-proxy-store.host.ts';
import { listPortForwards } from '#core/port-forwards/port-forward-store.host.ts';
import { listSnippetGroups } from '#core/snippets/snippet-group-store.host.ts';
import { listSnippets } from '#core/snippets/snippet-store.host.ts';

/** By id, of those that are stored. */
export async function findRecordNames(ids: readonly string[]): Promise<Record<string, string>> {
  // Host groups have to stay first: they alone come as a tree and are flattened before they join
  // the other lists.
  const [hostGroups, ...lists] = await Promise.all([
    listHostGroups(),
    listSnippetGroups(),
    listHostSummaries(),
    listCredentials(),
    listNetworkProxies(),
    listSnippets(),
    listPortForwards(),
  ]);
  const groups = flattenHostGroupsToArray(hostGroups).map(({ group }) => group);
  const found = [groups, ...lists].flat().filter(({ id }) => ids.includes(id));
  return Object.fromEntries(found.map(({ id, name }) => [id, name]));
}
