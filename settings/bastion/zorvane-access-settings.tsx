import { isPort } from '#core/is-port.ts';
import type { ZorvaneProfile } from '#session/bastion/zorvane-profile.ts';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { typedPort } from '#ui/controls/number-draft.ts';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { ClientCertificateField } from './client-certificate-field.tsx';
import { CustomHeadersField } from './custom-headers-field.tsx';
import styles from './zorvane-access-settings.module.css';

export interface ZorvaneAccessSettingsProps {
  value: ZorvaneProfile;
  disabled: boolean;
  onChange: (change: Partial<ZorvaneProfile>) => void;
  /** While a certificate is read, the profile can't be saved. */
  onReadingChange: (isReading: boolean) => void;
}

type TextField =
  | 'basicAuthUsername'
  | 'basicAuthPassword'
  | 'upstreamProxyAddress'
  | 'upstreamProxyUsername'
  | 'upstreamProxyPassword'
  | 'mtlsP12Password';

/** Whether all that is switched on has what it needs. */
export const canReach = (profile: ZorvaneProfile): boolean =>
  (!profile.basicAuthEnabled || profile.basicAuthUsername.trim() !== '') &&
  (!profile.mtlsEnabled || profile.mtlsP12Data.trim() !== '') &&
  (!profile.upstreamProxyEnabled ||
    (profile.upstreamProxyAddress.trim() !== '' && isPort(String(profile.upstreamProxyPort))));

/** How the app's requests and tunnels get to an instance. The browser has its own ways. */
export function ZorvaneAccessSettings({
  value,
  disabled,
  onChange,
  onReadingChange,
}: ZorvaneAccessSettingsProps) {
  const { t } = useTranslation('sync');
  const field = (name: TextField, kind: { required?: boolean; secret?: boolean } = {}) => (
    <InlineField
      key={name}
      label={t(`zorvane.access.${name}`)}
      required={kind.required ?? false}
      secureTextEntry={kind.secret ?? false}
      value={value[name]}
      onChangeText={(text) => onChange({ [name]: text })}
      editable={!disabled}
    />
  );
  return (
    <div className={styles.groups}>
      <RowGroup longLines>
        <SettingsToggleRow
          title={t('zorvane.access.basicAuth')}
          subtitle={t('zorvane.access.basicAuthHint')}
          value={value.basicAuthEnabled}
          disabled={disabled}
          onValueChange={(basicAuthEnabled) => onChange({ basicAuthEnabled })}
        />
        {value.basicAuthEnabled && field('basicAuthUsername', { required: true })}
        {value.basicAuthEnabled && field('basicAuthPassword', { secret: true })}
      </RowGroup>
      <CustomHeadersField
        headers={value.customHeaders}
        disabled={disabled}
        onChange={(customHeaders) => onChange({ customHeaders })}
      />
      <RowGroup longLines>
        <SettingsToggleRow
          title={t('zorvane.access.upstreamProxy')}
          subtitle={t('zorvane.access.requestHint')}
          value={value.upstreamProxyEnabled}
          disabled={disabled}
          onValueChange={(upstreamProxyEnabled) => onChange({ upstreamProxyEnabled })}
        />
        {value.upstreamProxyEnabled && (
          <SegmentedSettingRow<ZorvaneProfile['upstreamProxyType']>
            label={t('zorvane.access.proxyType')}
            value={value.upstreamProxyType}
            options={[
              { value: 'http', label: 'HTTP' },
              { value: 'socks5', label: 'SOCKS5' },
            ]}
            onChange={(upstreamProxyType) => !disabled && onChange({ upstreamProxyType })}
          />
        )}
        {value.upstreamProxyEnabled && field('upstreamProxyAddress', { required: true })}
        {value.upstreamProxyEnabled && (
          <InlineField
            label={t('zorvane.access.proxyPort')}
            required
            value={value.upstreamProxyPort ? String(value.upstreamProxyPort) : ''}
            onChangeText={(text) => onChange({ upstreamProxyPort: typedPort(text) })}
            placeholder="8080"
            inputMode="numeric"
            selectsOnFocus
            editable={!disabled}
          />
        )}
        {value.upstreamProxyEnabled && field('upstreamProxyUsername')}
        {value.upstreamProxyEnabled && field('upstreamProxyPassword', { secret: true })}
      </RowGroup>
      <RowGroup longLines>
        <SettingsToggleRow
          title={t('zorvane.insecureSkipVerify')}
          subtitle={t('zorvane.insecureSkipVerifyHint')}
          value={value.insecureSkipVerify}
          disabled={disabled}
          onValueChange={(insecureSkipVerify) => onChange({ insecureSkipVerify })}
        />
      </RowGroup>
      <RowGroup longLines>
        <SettingsToggleRow
          title={t('zorvane.access.mtls')}
          subtitle={value.mtlsEnabled ? t('zorvane.access.mtlsHint') : undefined}
          value={value.mtlsEnabled}
          disabled={disabled}
          onValueChange={(mtlsEnabled) => onChange({ mtlsEnabled })}
        />
        {value.mtlsEnabled && (
          <ClientCertificateField
            value={value}
            disabled={disabled}
            onChange={onChange}
            onReadingChange={onReadingChange}
          />
        )}
        {value.mtlsEnabled && field('mtlsP12Password', { secret: true })}
      </RowGroup>
    </div>
  );
}
