/*
 * Draws the sheet in which a proxy is entered, and holds no state of its own. What it shows comes
 * from the form's draft, and edits go back through change and field, so the caller must pass the
 * same form whose open it calls. Whether saving is possible is decided in the form hook; the
 * checks here just choose the error texts.
 */
import { isAddress } from '#core/is-address.ts';
import { isPort } from '#core/is-port.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import type { NetworkProxyForm } from './use-network-proxy-form.ts';

export function NetworkProxySheet({ form }: { form: NetworkProxyForm }) {
  const { t } = useTranslation('networkProxies');
  // The error texts for address and port are borrowed from the hosts and tools namespaces.
  const { t: hostText } = useTranslation('hosts');
  const { t: toolText } = useTranslation('tools');
  // The password is bound by hand, since its draft may be null: the field then shows
  // storedPassword. Once edited, the draft wins, even as an empty string, because ?? replaces null
  // but not ''. Address and port show an error when they hold something other than blanks that
  // fails its check, so a new form doesn't open with complaints.
  const { draft: values, change, field } = form;
  return (
    <FormSheet
      visible={values.isOpen}
      title={t(values.storedId ? 'edit' : 'add')}
      form={form}
      canSave={form.canSave}
      onSave={form.save}
      onClose={form.close}
    >
      <RowGroup longLines>
        <InlineField
          label={t('name')}
          required
          {...field('name')}
          placeholder={t('name')}
          autoCapitalize="sentences"
        />
        <SegmentedSettingRow
          label={t('type')}
          value={values.type}
          onChange={(type) => change({ type })}
          options={[
            { value: 'http', label: 'HTTP' },
            { value: 'socks5', label: 'SOCKS5' },
          ]}
        />
        <InlineField
          label={t('address')}
          required
          {...field('address')}
          error={
            values.address.trim() && !isAddress(values.address) ? hostText('form.hostInvalid') : undefined
          }
          placeholder="127.0.0.1"
          inputMode="url"
        />
        <InlineField
          label={t('port')}
          required
          {...field('port')}
          error={
            values.port.trim() && !isPort(values.port) ? toolText('portForwarding.invalidPort') : undefined
          }
          placeholder="8080"
          inputMode="numeric"
          selectsOnFocus
        />
        <InlineField label={t('username')} {...field('username')} placeholder={t('username')} />
        <InlineField
          label={t('password')}
          secureTextEntry
          value={values.password ?? form.storedPassword}
          onChangeText={(password) => change({ password })}
          placeholder={t('password')}
          returnKeyType="done"
        />
      </RowGroup>
    </FormSheet>
  );
}
