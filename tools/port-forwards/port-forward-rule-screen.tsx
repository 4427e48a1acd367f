/*
 * A form for one port forward rule, filled from the store when the parameters name a rule and
 * fresh otherwise. The form edits a draft in which ports are still texts; ruleInput turns it into
 * what the store takes, and saving is possible only while that succeeds and the host is known. The
 * mode decides which fields there are and whose side their labels speak of. The host picker and
 * the help sheet lie over the form, one at a time.
 */
import { useState } from 'react';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { getPortForward, savePortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { isZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { CompactSegmentedControl } from '#ui/controls/compact-segmented-control.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { GatewayPortsSheet } from './gateway-ports-sheet.tsx';
import styles from './port-forward-rule-screen.module.css';
import { parsePort, ruleDraft, ruleInput, withMode } from './rule-draft.ts';
import { RuleHostPicker } from './rule-host-picker.tsx';
import { useRuleHosts } from './use-rule-hosts.ts';

/** Edits the rule that the parameters name, or adds one. */
export function PortForwardRuleScreen() {
  const { t } = useTranslation('tools');
  // Also the key of the page below, so a change to another rule mounts a new form instead of
  // keeping the draft of the last one.
  const { ruleId } = useParameters<'/port-forward-rule'>();
  // A new rule has nothing to load, so its form comes without the loading and missing states.
  if (!ruleId) return <RuleForm />;
  return (
    <StoredRecordPage
      key={ruleId}
      title={t('portForwarding.edit')}
      loadingLabel={t('portForwarding.loadingRule')}
      failureTitle={t('portForwarding.loadFailed')}
      missing={{
        title: t('portForwarding.missingTitle'),
        description: t('portForwarding.missingDescription'),
      }}
      read={() => getPortForward(ruleId)}
    >
      {(rule) => <RuleForm rule={rule} />}
    </StoredRecordPage>
  );
}

/**
 * Without a rule it adds one: the draft comes from ruleDraft(undefined) and the title changes with
 * it.
 */
function RuleForm({ rule }: { rule?: PortForwardRule }) {
  const { t } = useTranslation('tools');
  // Matters only for the picker's firstSource: 'zorvane' is chosen if this says so or if the
  // draft's host is already such a target, else 'local'.
  const { source } = useParameters<'/port-forward-rule'>();
  const form = useForm(() => ruleDraft(rule), { failureTitle: t('portForwarding.saveFailed') });
  const { draft, change, field } = form;
  // One value for both layers, so that the picker and the help can't be open together; null closes
  // either.
  const [layer, setLayer] = useState<'hosts' | 'help' | null>(null);
  const hosts = useRuleHosts();

  const { mode } = draft;
  // A remote forward listens on the server and leads to a service on this side, so the labels and
  // placeholders of both ends swap, and the target host is no longer marked as required.
  const isRemote = mode === 'remote';
  // Looked up in each render and not kept in the draft. If the host isn't found, the row shows its
  // placeholder.
  const host = hosts.find(draft);
  // Falsy without a host or while the draft makes no valid rule. It both disables saving and
  // guards onSave, so an incomplete rule never reaches the store.
  const input = host && ruleInput(draft);
  // Both port fields come from here, as they differ only in the lowest port that is allowed and in
  // the words that go with it.
  const portField = (field: 'listenPort' | 'targetPort', label: string) => {
    // Port 0 makes sense for listening, where the system then picks a free port, but not as a
    // target. The number also serves as a flag below: 0 is falsy and gives 'invalidListenPort' and
    // the placeholder '0', 1 gives 'invalidPort', '80' and the mark for a required field.
    const lowest = field === 'listenPort' ? 0 : 1;
    // Compared with null and not tested for truth, because a valid listening port may be 0.
    const isValid = parsePort(draft[field], lowest) !== null;
    return (
      <InlineField
        label={label}
        required={lowest === 1}
        value={draft[field]}
        onChangeText={(text) => change({ [field]: text })}
        error={isValid ? undefined : t(`portForwarding.${lowest ? 'invalidPort' : 'invalidListenPort'}`)}
        placeholder={lowest ? '80' : '0'}
        inputMode="numeric"
        selectsOnFocus
      />
    );
  };

  // On save, the draft as it was opened goes through the same ruleInput as the new one, so that
  // asOpened gets both in one shape, along with the stored rule; for a new rule it gets undefined
  // twice. A change of mode passes the whole last draft through withMode, whereas the other fields
  // replace just their own keys. A dynamic forward has no fixed target, so it shows the proxy
  // protocol in place of the service protocol and the target fields.
  return (
    <>
      <FormPage
        title={t(rule ? 'portForwarding.edit' : 'portForwarding.add')}
        form={form}
        message={hosts.error}
        canSave={Boolean(input)}
        onSave={() =>
          input &&
          form.save(
            (asOpened) => savePortForward(input, asOpened(rule && ruleInput(form.opened), rule)),
            navigation.back,
          )
        }
        onBack={navigation.back}
      >
        <RowGroup longLines>
          <InlineField
            label={t('portForwarding.name')}
            required
            {...field('name')}
            placeholder={t('portForwarding.namePlaceholder')}
            autoCapitalize="sentences"
          />
          <SelectionFieldRow
            label={t('portForwarding.host')}
            required
            value={host?.name ?? t('portForwarding.hostPlaceholder')}
            accessory={host && <HostLogo name={host.name} logo={host.logo} size={26} />}
            onPress={() => setLayer('hosts')}
          />
        </RowGroup>

        <Choice
          label={t('portForwarding.mode')}
          value={mode}
          options={(['local', 'remote', 'dynamic'] as const).map((value) => ({
            value,
            label: t(`portForwarding.modes.${value}`),
          }))}
          onChange={(next) => form.setDraft((last) => withMode(last, next))}
        />
        <div className={styles.group}>
          <RowGroup longLines>
            <InlineField
              label={t(`portForwarding.${isRemote ? 'remoteListenHost' : 'localListenHost'}`)}
              {...field('listenHost')}
              placeholder={t(
                `portForwarding.${isRemote ? 'remoteListenPlaceholder' : 'localListenPlaceholder'}`,
              )}
              inputMode="url"
            />
            {portField(
              'listenPort',
              t(`portForwarding.${isRemote ? 'remoteListenPort' : 'localListenPort'}`),
            )}
          </RowGroup>
          <Hint>{t(`portForwarding.modeHints.${mode}`)}</Hint>
          <Hint>{t('portForwarding.automaticPort')}</Hint>
          {isRemote && (
            <button type="button" className={styles.help} onClick={() => setLayer('help')}>
              {t('portForwarding.gatewayPortsHelp')}
            </button>
          )}
        </div>

        {mode === 'dynamic' ? (
          <Choice
            label={t('portForwarding.protocol')}
            value={draft.proxyProtocol}
            options={[
              { value: 'socks5', label: 'SOCKS5' },
              { value: 'http', label: 'HTTP' },
            ]}
            onChange={(proxyProtocol) => change({ proxyProtocol })}
          />
        ) : (
          <>
            <Choice
              label={t('portForwarding.serviceProtocol')}
              value={draft.protocol}
              options={(['tcp', 'http', 'https'] as const).map((value) => ({
                value,
                label: value.toUpperCase(),
              }))}
              onChange={(protocol) => change({ protocol })}
            />
            <div className={styles.group}>
              <RowGroup longLines>
                <InlineField
                  label={t(`portForwarding.${isRemote ? 'localServiceHost' : 'remoteTargetHost'}`)}
                  required={!isRemote}
                  {...field('targetHost')}
                  placeholder={t(
                    `portForwarding.${isRemote ? 'remoteTargetPlaceholder' : 'targetPlaceholder'}`,
                  )}
                  inputMode="url"
                />
                {portField(
                  'targetPort',
                  t(`portForwarding.${isRemote ? 'localServicePort' : 'remoteTargetPort'}`),
                )}
              </RowGroup>
              <Hint>{t(`portForwarding.${isRemote ? 'localServiceHint' : 'remoteTargetHint'}`)}</Hint>
            </div>
          </>
        )}
      </FormPage>
      <RuleHostPicker
        visible={layer === 'hosts'}
        hosts={hosts}
        firstSource={isZorvanePortForwardTarget(draft.hostId) || source === 'zorvane' ? 'zorvane' : 'local'}
        hostId={draft.hostId}
        onSelect={(chosen) => {
          // Merged into the draft, after which the next render finds the new host and shows its
          // name and logo.
          change(chosen);
          setLayer(null);
        }}
        onClose={() => setLayer(null)}
      />
      <GatewayPortsSheet visible={layer === 'help'} onClose={() => setLayer(null)} />
    </>
  );
}

/**
 * Value is narrowed to the options offered, so onChange hands back one of them, such as 'tcp',
 * 'http' or 'https', and the draft keeps its exact type without a cast.
 */
interface ChoiceProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly { value: Value; label: string }[];
  onChange: (value: Value) => void;
}

/**
 * The label is used twice: as the caption that is seen and as the name of the control for a screen
 * reader. The rest goes to the control as it is.
 */
const Choice = <Value extends string>({ label, ...choice }: ChoiceProps<Value>) => (
  <div className={styles.group}>
    <Text className={styles.caption}>{label}</Text>
    <CompactSegmentedControl accessibilityLabel={label} fullWidth {...choice} />
  </div>
);

/**
 * Takes one string, not markup, which is why each hint of a group is an element of its own.
 */
const Hint = ({ children }: { children: string }) => <Text className={styles.hint}>{children}</Text>;
