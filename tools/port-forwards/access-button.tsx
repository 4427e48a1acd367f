/*
 * Renders the one button that makes use of a port forward. The target is worked out anew at each
 * render, and without one the button is disabled. A press opens the target's page if it has a URL
 * and otherwise writes its address to the clipboard. When the address is a loopback one and the
 * platform names a distant machine, opening asks first, while copying only mentions that machine
 * in the toast.
 */
import { Copy, ExternalLink } from 'lucide-react';
import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { platform } from '#platform/platform.ts';
import { leadsToWebPage, portForwardAccessTarget } from '#session/port-forward-rules.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { toast } from '#ui/controls/toast.tsx';
import { openExternalPage } from '#ui/external-pages/open-external-page.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './access-button.module.css';

interface AccessButtonProps {
  rule: PortForwardRule;
  /** Only a forward that runs can be reached. */
  forward: PortForwardRuntime | null;
}

/** Leads to a web page behind the forward; of all else it copies the address. */
export function AccessButton({ rule, forward }: AccessButtonProps) {
  const { t } = useTranslation('tools');
  const isWeb = leadsToWebPage(rule);
  // Whether there is a URL in here decides what a press does; isWeb decides the icon, the label
  // and the words for a failure.
  const access = portForwardAccessTarget(rule, forward);
  const use = async () => {
    if (!access) return;
    try {
      // Null for an address that isn't loopback, and where the platform has no distant machine:
      // then nothing is asked.
      const machine = distantMachineOf(access.address);
      if (access.url) {
        if (!machine || (await isReachedAllTheSame(access.address, machine)))
          await openExternalPage(access.url);
        // Also reached when the user declines: nothing is opened, copied or reported.
        return;
      }
      await platform().clipboard.write(access.address);
      toast.success(
        t('portForwarding.addressCopied'),
        machine ? { description: t('portForwarding.distantTitle', { machine }) } : {},
      );
    } catch (error) {
      await showOperationError(t(isWeb ? 'portForwarding.openFailed' : 'portForwarding.copyFailed'), error);
    }
  };
  const AccessIcon = isWeb ? ExternalLink : Copy;
  return (
    <button
      type="button"
      className={styles.button}
      disabled={!access || (isWeb && forward?.status !== 'running')}
      onClick={() => void use()}
    >
      <AccessIcon size={14} />
      {t(isWeb ? 'portForwarding.openInBrowser' : 'portForwarding.copyAddress')}
    </button>
  );
}

/** Where an address is, when that isn't this browser's machine. */
const distantMachineOf = (address: string): string | null =>
  /^(127\.|localhost:|\[::1\])/.test(address) ? platform().distantMachine : null;

/** A tunnel of the user's own may lead there. */
function isReachedAllTheSame(address: string, machine: string): Promise<boolean> {
  // Cut at the last colon, because an IPv6 address has colons of its own: [::1]:8080 gives 8080.
  const port = address.slice(address.lastIndexOf(':') + 1);
  return confirmAction({
    title: i18n.t('tools:portForwarding.distantTitle', { machine }),
    message: i18n.t('tools:portForwarding.distantDescription', { address, port, machine }),
    confirmLabel: i18n.t('tools:portForwarding.openInBrowser'),
    isDestructive: false,
  });
}
