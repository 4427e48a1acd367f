/*
 * Lays out the page on which a host is added or edited. `useHostForm` holds the draft, the lists
 * it refers to and the saving; the cards below read from that one object and send their changes
 * back to it. The protocol chooses the cards: the login is for ssh alone, and the connection is
 * left out for serial. Only the folding of the advanced settings is state of this component.
 */
import { ChevronDown, Settings2 } from 'lucide-react';
import { useState } from 'react';
import type { Host } from '#core/hosts/host.ts';
import { HostLogoField } from '#hosts/logos/host-logo-field.tsx';
import { TextArea } from '#ui/controls/form-input.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { HostFormCard } from '#ui/form/host-form-card.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { HostAdvancedSettings } from './host-advanced-settings.tsx';
import { HostConnectionField } from './host-connection-field.tsx';
import { hasAdvancedSettings } from './host-form-draft.ts';
import styles from './host-form-screen.module.css';
import { HostGroupField } from './host-group-field.tsx';
import { HostLoginCard } from './host-login-card.tsx';
import { HostTargetCards } from './host-target-cards.tsx';
import { useHostForm } from './use-host-form.ts';

interface HostFormScreenProps {
  /** Null: a new one. */
  host: Host | null;
  /**
   * Used by the back button and also handed to `useHostForm`.
   */
  onClose: () => void;
}

export function HostFormScreen({ host, onClose }: HostFormScreenProps) {
  const { t } = useTranslation('hosts');
  const form = useHostForm(host, onClose);
  const { draft, change, field } = form;
  // Worked out once, from the draft at the first render: a host with, say, a startup command opens
  // unfolded, a plain one folded. Later edits don't fold or unfold it, so the section can't vanish
  // while the user empties its last field.
  const [isAdvanced, setIsAdvanced] = useState(() => hasAdvancedSettings(draft));
  // The connection field gets the whole draft, which includes the three connection fields, and
  // answers with just those, so `change` leaves the rest alone. A logo of null and an empty one
  // look the same to the logo field; the draft keeps them apart until the user chooses, and then
  // holds the choice.
  return (
    <FormPage
      title={t(host ? 'form.edit' : 'form.add')}
      form={form}
      message={form.problem}
      canSave={form.canSave}
      onSave={form.save}
      onBack={onClose}
    >
      <HostFormCard>
        <div className={styles.identity}>
          <HostLogoField
            hostName={draft.name}
            value={draft.logo ?? ''}
            onChange={(logo) => change({ logo })}
          />
          <InlineField
            label={t('form.name')}
            required
            {...field('name')}
            placeholder={t('form.namePlaceholder')}
          />
        </div>
      </HostFormCard>
      <HostTargetCards form={form} storedProtocol={host?.protocol} />
      {draft.protocol === 'ssh' && <HostLoginCard form={form} />}
      <HostFormCard>
        <HostGroupField
          groups={form.groups}
          groupId={draft.groupId}
          onChange={(groupId) => change({ groupId })}
        />
      </HostFormCard>
      {draft.protocol !== 'serial' && (
        <HostFormCard>
          <HostConnectionField
            value={draft}
            proxies={form.proxies}
            jumpHosts={form.jumpHosts}
            onChange={change}
          />
        </HostFormCard>
      )}
      <TextArea
        className={styles.notes}
        aria-label={t('form.remark')}
        placeholder={t('form.remark')}
        value={draft.remark}
        onChange={(event) => change({ remark: event.target.value })}
      />
      <button
        type="button"
        className={styles.advanced}
        aria-expanded={isAdvanced}
        onClick={() => setIsAdvanced(!isAdvanced)}
      >
        <Settings2 size={18} />
        {t('form.advanced')}
        <ChevronDown size={18} className={styles.chevron} />
      </button>
      {isAdvanced && <HostAdvancedSettings form={form} />}
    </FormPage>
  );
}
