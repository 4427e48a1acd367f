import { Download } from 'lucide-react';
import { useRef, useState } from 'react';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { shownName } from '#sftp/entries/remote-names.ts';
import { AppFullScreen } from '#ui/controls/app-full-screen.tsx';
import { ForeignFrame } from '#ui/controls/foreign-frame.tsx';
import type { SheetPresence } from '#ui/controls/kept.tsx';
import { NavigationSheetIconAction } from '#ui/controls/navigation-action.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './sftp-image-viewer-modal.module.css';
import { useImageGestures } from './use-image-gestures.ts';
import { useRemoteImage } from './use-remote-image.ts';

interface SFTPImageViewerModalProps extends SheetPresence {
  sessionId: string;
  entry: SFTPEntry;
  onClose: () => void;
  onDownload: (entry: SFTPEntry) => void;
}

/** One remote picture, as large as the window. */
export function SFTPImageViewerModal({
  sessionId,
  entry,
  onClose,
  onDownload,
  ...presence
}: SFTPImageViewerModalProps) {
  const { t } = useTranslation('sftp');
  const name = shownName(entry.name);
  return (
    <AppFullScreen {...presence} accessibilityLabel={name} onClose={onClose}>
      <NavigationBar
        variant="sheet"
        title={name}
        subtitle={formatFileSize(entry.size)}
        backAccessibilityLabel={t('viewer.closeLabel')}
        onBack={onClose}
        action={
          <NavigationSheetIconAction
            accessibilityLabel={t('viewer.downloadLabel')}
            onPress={() => onDownload(entry)}
          >
            <Download size={22} />
          </NavigationSheetIconAction>
        }
      />
      <Picture sessionId={sessionId} entry={entry} name={name} />
    </AppFullScreen>
  );
}

function Picture({ sessionId, entry, name }: { sessionId: string; entry: SFTPEntry; name: string }) {
  const { t } = useTranslation('sftp');
  const { source, error } = useRemoteImage(sessionId, entry);
  const [isDrawn, setDrawn] = useState(false);
  const area = useRef<HTMLDivElement>(null);
  const picture = useRef<HTMLDivElement>(null);
  useImageGestures(area, picture, source);

  if (error !== null) {
    return (
      <div className={styles.area}>
        <div className={styles.failure} role="alert">
          <Text className={styles.title}>{t('viewer.loadFailed')}</Text>
          {error && (
            <Text lines={4} className={styles.reason}>
              {error}
            </Text>
          )}
        </div>
      </div>
    );
  }
  return (
    <div ref={area} className={styles.area}>
      <div ref={picture} className={styles.picture}>
        <ForeignFrame
          className={styles.frame}
          title={name}
          content={source && pageOf(source, t('viewer.loadFailed'))}
          onLoad={() => setDrawn(true)}
        />
      </div>
      {!isDrawn && <PageLoadingState label={t('screen.reading', { name })} />}
    </div>
  );
}

/** `failed` stands there when it is damaged. */
const pageOf = (source: string, failed: string) =>
  `<img src="${source}" alt="${failed}" style="position: fixed; width: 100%; height: 100%; inset: 0; object-fit: contain; font-size: 2em">`;
