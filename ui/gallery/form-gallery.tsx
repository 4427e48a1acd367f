import { useState } from 'react';
import { GroupedSection } from '../controls/card.tsx';
import { CompactSegmentedControl } from '../controls/compact-segmented-control.tsx';
import { Input, TextArea } from '../controls/form-input.tsx';
import { FormPage } from '../controls/form-page.tsx';
import { InlineField } from '../controls/inline-field.tsx';
import { InlineNumberField } from '../controls/inline-number-field.tsx';
import { SelectionFieldRow } from '../controls/selection-field-row.tsx';
import { SettingsRowDivider } from '../controls/settings-row.tsx';
import { SettingsToggleRow } from '../controls/settings-toggle-row.tsx';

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
      title="Edit host"
      canSave={text !== ''}
      saving={saving}
      onBack={nothing}
      onSave={() => {
        setSaving(true);
        setTimeout(() => setSaving(false), 1500);
      }}
    >
      <GroupedSection>
        <InlineField label="Name" required value={text} onChangeText={setText} placeholder="My host" />
        <SettingsRowDivider long />
        <InlineField
          label="Port"
          value="70000"
          onChangeText={nothing}
          error="Enter a port from 1 to 65535."
        />
        <SettingsRowDivider long />
        <InlineField label="Password" secureTextEntry value={password} onChangeText={setPassword} />
        <SettingsRowDivider long />
        <InlineField
          label="Custom ID"
          value=""
          onChangeText={nothing}
          placeholder="prod-web-01"
          hint="For the command line."
        />
        <SettingsRowDivider long />
        <InlineField label="Locked" value="can't be changed" onChangeText={nothing} editable={false} />
        <SettingsRowDivider long />
        <InlineNumberField
          label="Timeout"
          value={seconds}
          onValueChange={setSeconds}
          min={10}
          max={300}
          integer
          suffix="seconds"
        />
      </GroupedSection>
      <GroupedSection>
        <SelectionFieldRow label="Group" value="Production/Frankfurt" onPress={nothing} />
        <SettingsRowDivider long />
        <SelectionFieldRow label="Credential" required value="Not selected" disabled onPress={nothing} />
        <SettingsRowDivider long />
        <SettingsToggleRow
          title="Keepalive"
          subtitle="Keeps an idle connection open."
          value={isOn}
          onValueChange={setIsOn}
        />
        <SettingsRowDivider long />
        <SettingsToggleRow title="Out of reach" value={false} disabled onValueChange={nothing} />
      </GroupedSection>
      <CompactSegmentedControl
        accessibilityLabel="Authentication"
        fullWidth
        value={mode}
        onChange={setMode}
        options={[
          { value: 'password', label: 'Password' },
          { value: 'key', label: 'Credential' },
          { value: 'none', label: 'No password' },
        ]}
      />
      <Input placeholder="default" />
      <Input inputStyle="soft" placeholder="soft" />
      <TextArea placeholder="Notes (optional)" />
    </FormPage>
  );
}
