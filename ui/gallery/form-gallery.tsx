import { Server } from 'lucide-react';
import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { Input, TextArea } from '#ui/controls/form-input.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { longName, longText } from './sample-texts.ts';

const nothing = () => {};

export function FormGallery() {
  const [text, setText] = useState('web-01');
  const [password, setPassword] = useState('secret');
  const [seconds, setSeconds] = useState(15);
  const [isOn, setIsOn] = useState(true);
  const [mode, setMode] = useState<'password' | 'key' | 'none'>('password');
  const [saving, setSaving] = useState(false);
  return (
    <FormPage
      title={i18n.t('hosts:form.edit')}
      form={{ saving, isHeld: saving, message: longText, discardLeft: nothing, leftSince: null }}
      canSave={text !== ''}
      onBack={nothing}
      onSave={() => {
        setSaving(true);
        setTimeout(() => setSaving(false), 1500);
      }}
    >
      <RowGroup longLines>
        <InlineField
          label={i18n.t('hosts:form.name')}
          required
          value={text}
          onChangeText={setText}
          placeholder={i18n.t('hosts:form.namePlaceholder')}
        />
        <InlineField
          label={i18n.t('hosts:form.proxyPort')}
          value="70000"
          onChangeText={nothing}
          error={i18n.t('hosts:form.validation.proxyPort')}
        />
        <InlineField
          label={i18n.t('hosts:form.password')}
          secureTextEntry
          value={password}
          onChangeText={setPassword}
        />
        <InlineField
          label={i18n.t('hosts:form.sftpDefaultDirectory')}
          value=""
          onChangeText={nothing}
          placeholder={i18n.t('hosts:form.sftpDefaultDirectoryPlaceholder')}
          hint={i18n.t('hosts:form.customIdHint')}
        />
        <InlineField
          label={i18n.t('hosts:form.host')}
          value={longName}
          onChangeText={nothing}
          editable={false}
        />
        <InlineNumberField
          label={i18n.t('hosts:form.timeout')}
          value={seconds}
          onValueChange={setSeconds}
          min={10}
          max={300}
          integer
          suffix={i18n.t('hosts:form.seconds')}
        />
      </RowGroup>
      <RowGroup longLines>
        <SelectionFieldRow
          label={i18n.t('hosts:form.group')}
          value={longName}
          accessory={<Server size={17} />}
          onPress={nothing}
        />
        <SelectionFieldRow
          label={i18n.t('hosts:form.credential')}
          required
          value={i18n.t('hosts:form.noSelection')}
          disabled
          onPress={nothing}
        />
        <SettingsToggleRow
          title={i18n.t('hosts:form.restrictedShell')}
          subtitle={i18n.t('hosts:form.restrictedShellDesc')}
          value={isOn}
          onValueChange={setIsOn}
        />
        <SettingsToggleRow
          title={i18n.t('hosts:form.sshKeepAlive')}
          value={false}
          disabled
          onValueChange={nothing}
        />
        <SegmentedSettingRow
          label={i18n.t('hosts:form.auth')}
          value={mode}
          onChange={setMode}
          options={[
            { value: 'password', label: i18n.t('hosts:form.manual') },
            { value: 'key', label: i18n.t('hosts:form.credential') },
            { value: 'none', label: i18n.t('hosts:form.passwordless') },
          ]}
        />
      </RowGroup>
      <Input placeholder={i18n.t('hosts:form.hostPlaceholder')} />
      <Input inputStyle="soft" placeholder={i18n.t('hosts:form.startupPlaceholder')} />
      <TextArea placeholder={i18n.t('hosts:form.remark')} />
    </FormPage>
  );
}
