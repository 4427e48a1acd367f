import { SegmentedButton } from '#ui/controls/segmented-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { AssetSource } from './asset-source.ts';
import styles from './asset-source-switcher.module.css';

interface AssetSourceSwitcherProps {
  source: AssetSource;
  remoteLabel: string;
  onSelect: (source: AssetSource) => void;
}

/** Saved hosts or the assets of the Zorvane instance: for the header of a list that can show both. */
export function AssetSourceSwitcher({ source, remoteLabel, onSelect }: AssetSourceSwitcherProps) {
  const { t } = useTranslation('hosts');
  const segment = { selectedValue: source, onPress: onSelect };
  return (
    <div className={styles.track} role="radiogroup" aria-label={t('details.source')}>
      <SegmentedButton {...segment} value="local" label={t('source.local')} />
      <SegmentedButton {...segment} value="zorvane" label={remoteLabel} />
    </div>
  );
}
