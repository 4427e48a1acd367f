import type { AssetSource, HostAssets } from './asset-source.ts';
import { hostsSourceKey } from './stored-values.ts';
import { type BastionAssets, useBastionAssets } from './use-bastion-assets.ts';
import { useLocalHosts } from './use-local-hosts.ts';
import { useStoredValue } from './use-stored-value.ts';

interface ChosenAssets extends HostAssets, Pick<BastionAssets, 'bastion'> {
  source: AssetSource;
  selectSource: (source: AssetSource) => void;
}

/** The hosts of the source that the user has chosen; without an instance there is only one. */
export function useHostAssets(): ChosenAssets {
  const [choice, selectSource] = useStoredValue<AssetSource>(hostsSourceKey, 'local', isAssetSource);
  const local = useLocalHosts();
  const remote = useBastionAssets(choice === 'zorvane');
  const { bastion } = remote;
  const source = choice === 'zorvane' && bastion !== null ? 'zorvane' : 'local';
  // Nothing is shown before it is known which list it will be.
  const sections = choice === undefined ? null : local.sections;
  return { ...(source === 'zorvane' ? remote : { ...local, sections }), bastion, source, selectSource };
}

const isAssetSource = (stored: unknown): stored is AssetSource => stored === 'local' || stored === 'zorvane';
