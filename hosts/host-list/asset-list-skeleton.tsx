import { GroupedSection } from '#ui/controls/card.tsx';
import { SettingsRowDivider } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './asset-list-skeleton.module.css';

/** The shape of the list while it loads for the first time. */
export function AssetListSkeleton() {
  const { t } = useTranslation('hosts');
  return (
    <GroupedSection className={styles.section} role="progressbar" aria-label={t('loading')}>
      <div className={styles.header}>
        <span style={{ width: 96, height: 14 }} />
        <span style={{ width: 26, height: 24 }} />
      </div>
      {[0, 1, 2, 3].map((row) => (
        <div key={row}>
          <SettingsRowDivider long={row === 0} />
          <div className={styles.row}>
            <span style={{ width: 38, height: 38 }} />
            <div className={styles.texts}>
              <span style={{ width: `${48 + (row % 3) * 12}%`, height: 15 }} />
              <span style={{ width: `${62 + (row % 2) * 14}%`, height: 12 }} />
            </div>
          </div>
        </div>
      ))}
    </GroupedSection>
  );
}
