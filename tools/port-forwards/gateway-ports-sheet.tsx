/*
 * Explains in a sheet why a forwarded port on a server may not be reachable from elsewhere, and
 * shows a command to check it. The command is only displayed, never run from here. There is
 * nothing to save, so the sheet has no save action, and the link to the guide appears only if the
 * build has a website.
 */
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { Text } from '#ui/controls/text.tsx';
import { openExternalPage } from '#ui/external-pages/open-external-page.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './port-forward-rule-screen.module.css';

/**
 * With -T, sshd prints the settings in effect, defaults included, with keywords in lower case.
 * That is why the pattern is in lower case, however the configuration file spells it.
 */
const command = "sudo /usr/sbin/sshd -T | grep '^gatewayports'";

/** Why a port on the server may be open to the server alone. */
export function GatewayPortsSheet({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const { t } = useTranslation('tools');
  const { t: commonText } = useTranslation('common');
  const guide = guideUrl();
  return (
    <FormSheet
      visible={visible}
      title={t('portForwarding.gatewayPortsTitle')}
      closeLabel={commonText('actions.close')}
      showSaveAction={false}
      onClose={onClose}
    >
      <Text as="p">{t('portForwarding.gatewayPortsDescription')}</Text>
      <Text as="p">{t('portForwarding.gatewayPortsCheck')}</Text>
      <Text as="pre" variant="code" className={styles.command}>
        {command}
      </Text>
      <Text as="p">{t('portForwarding.gatewayPortsSolution')}</Text>
      {guide && (
        <button
          type="button"
          className={styles.help}
          onClick={() =>
            openExternalPage(guide).catch((error) =>
              showOperationError(t('portForwarding.gatewayPortsDocs'), error),
            )
          }
        >
          {t('portForwarding.gatewayPortsDocs')}
        </button>
      )}
    </FormSheet>
  );
}

/** Null: the build has no website. */
function guideUrl(): string | null {
  const { websiteUrl } = platform().build;
  // Any language that starts with zh gets the Chinese page: zh-CN gives
  // /zh/docs/port-forwarding#gatewayports. The leading slash makes new URL replace a path that
  // websiteUrl may have, so the site must lie at the root of its host.
  const page = `${i18n.language.startsWith('zh') ? '/zh' : ''}/docs/port-forwarding#gatewayports`;
  return websiteUrl ? new URL(page, websiteUrl).href : null;
}
