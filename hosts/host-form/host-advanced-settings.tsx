/*
 * Renders the less common settings of a host form, reading the draft in the form object it is
 * given and keeping no state of its own. The protocol decides how much is shown: the custom id and
 * the backspace mode appear whatever the protocol is, the encoding is left out for serial, and the
 * rest belongs to ssh. Edits go back as small changes to the shared draft, so the parent renders
 * again with the new values. A section that disappears with a change of protocol keeps its texts
 * in the draft, and `hostInput` decides at saving what of them counts.
 */
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { FormField } from '#ui/form/form-field.tsx';
import { FormRows, HostFormCard } from '#ui/form/host-form-card.tsx';
import { OptionField } from '#ui/form/option-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { withRestrictedShell } from './host-form-draft.ts';
import { isTimeout } from './host-input.ts';
import type { HostForm } from './use-host-form.ts';

/** What few hosts need. */
export function HostAdvancedSettings({ form }: { form: HostForm }) {
  const { t } = useTranslation('hosts');
  // `field` is spread into the text inputs before the props that must win. The timeout's `error`
  // therefore comes after the spread and is the one shown. It uses the same `isTimeout` as
  // `canSaveHost`, so message and refusal agree: " 20 " passes, while "0" and an empty text show
  // the error.
  const { draft, change, field } = form;
  // Shared by the hidden files and the AI policy choices. The value has to stay 'default', because
  // `hostFormDraft` fills that in for a host without a setting and `hasAdvancedSettings` takes it
  // as untouched.
  const followsGlobal = { value: 'default', label: t('form.modes.followGlobal') };
  // The restricted shell switch hands over a whole draft from `withRestrictedShell`, since it must
  // also turn keep-alive off. The way back is not symmetric: with keep-alive on, switching the
  // restriction on and off again leaves keep-alive off, and the user has to turn it on himself.
  // While the restriction holds, the keep-alive switch is disabled, so the two can't both be on.
  return (
    <>
      <HostFormCard>
        <InlineField
          label={t('form.customId')}
          hint={t('form.customIdHint')}
          {...field('customId')}
          placeholder="prod-web-01"
        />
      </HostFormCard>
      <FormRows>
        <OptionField
          label={t('form.backspace')}
          options={[
            { value: 'default', label: t('form.modes.default') },
            { value: 'ctrl_h', label: 'Ctrl-H' },
          ]}
          value={draft.backspaceMode}
          onChange={(backspaceMode) => change({ backspaceMode })}
        />
        {draft.protocol !== 'serial' && (
          <OptionField
            label={t('form.encoding')}
            options={[
              { value: 'utf-8', label: 'UTF-8' },
              { value: 'gbk', label: 'GBK' },
            ]}
            value={draft.encoding}
            onChange={(encoding) => change({ encoding })}
          />
        )}
      </FormRows>
      {draft.protocol === 'ssh' && (
        <>
          <HostFormCard>
            <InlineField
              label={t('form.timeout')}
              required
              inputMode="numeric"
              {...field('connectTimeout')}
              error={isTimeout(draft.connectTimeout) ? undefined : t('form.timeoutInvalid')}
              suffix={t('form.seconds')}
            />
          </HostFormCard>
          <OneTimePasswordCard form={form} />
          <FormRows>
            <SettingsToggleRow
              title={t('form.restrictedShell')}
              subtitle={t('form.restrictedShellDesc')}
              value={draft.restrictedShell}
              onValueChange={(isRestricted) => change(withRestrictedShell(draft, isRestricted))}
            />
            <SettingsToggleRow
              title={t('form.sshKeepAlive')}
              value={draft.sshKeepAlive}
              disabled={draft.restrictedShell}
              onValueChange={(sshKeepAlive) => change({ sshKeepAlive })}
            />
          </FormRows>
          <FormField
            label={t('form.startupCommand')}
            hint={t('form.startupHint')}
            {...field('startupCommand')}
            placeholder={t('form.startupPlaceholder')}
            codeHeight={112}
          />
          <FormField
            label={t('form.environment')}
            hint={t('form.environmentHint')}
            {...field('environmentText')}
            placeholder={'LANG=en_US.UTF-8\nLC_CTYPE=en_US.UTF-8'}
            codeHeight={132}
          />
          <FormField
            label={t('form.sftpDefaultDirectory')}
            {...field('sftpDefaultDirectory')}
            placeholder={t('form.sftpDefaultDirectoryPlaceholder')}
          />
          <HostFormCard>
            <OptionField
              label={t('form.sftpShowHiddenFiles')}
              options={[
                followsGlobal,
                { value: 'enabled', label: t('form.modes.showHiddenFiles') },
                { value: 'disabled', label: t('form.modes.hideHiddenFiles') },
              ]}
              value={draft.sftpShowHiddenFilesMode}
              onChange={(sftpShowHiddenFilesMode) => change({ sftpShowHiddenFilesMode })}
            />
          </HostFormCard>
          <HostFormCard>
            <OptionField
              label={t('form.aiPolicy')}
              options={[
                followsGlobal,
                { value: 'always', label: t('form.modes.always') },
                { value: 'balanced', label: t('form.modes.balanced') },
                { value: 'auto_review', label: t('form.modes.autoReview') },
                { value: 'auto', label: t('form.modes.auto') },
              ]}
              value={draft.aiCommandPolicy}
              onChange={(aiCommandPolicy) => change({ aiCommandPolicy })}
            />
          </HostFormCard>
        </>
      )}
    </>
  );
}

/**
 * Switch, secret and prompt for one-time passwords. With the switch off, both texts stay visible
 * but can't be edited, and they stay in the draft, so switching it on again brings them back. Once
 * it is on, `canSaveHost` wants a secret and a prompt that are not blank; a stored secret counts
 * as long as the user has typed none.
 */
function OneTimePasswordCard({ form: { draft, change, field, storedSecrets } }: { form: HostForm }) {
  const { t } = useTranslation('hosts');
  // The secret does not go through `field`, because null in the draft means "not typed" and the
  // stored one is shown instead. The `??` matters here: a field that the user has emptied holds ''
  // and stays empty, whereas `||` would bring the stored secret back under his cursor.
  return (
    <FormRows>
      <SettingsToggleRow
        title={t('form.otpEnabled')}
        value={draft.otpEnabled}
        onValueChange={(otpEnabled) => change({ otpEnabled })}
      />
      <InlineField
        label={t('form.otpSecret')}
        required
        secureTextEntry
        editable={draft.otpEnabled}
        value={draft.otpSecret ?? storedSecrets.otpSecret ?? ''}
        onChangeText={(otpSecret) => change({ otpSecret })}
        placeholder={t('form.otpSecretPlaceholder')}
      />
      <InlineField
        label={t('form.otpPrompt')}
        required
        editable={draft.otpEnabled}
        {...field('otpPrompt')}
        placeholder={t('form.otpPromptPlaceholder')}
      />
    </FormRows>
  );
}
