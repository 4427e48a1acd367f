/*
 * Draws the fields that say what a host connects to, in one of two layouts chosen by the draft's
 * protocol: serial port and line settings, or address and port. The protocol switch is built once
 * and stands first in both. Plain values go to the form as partial changes, while the protocol,
 * the address and the serial port pass through helpers that work from the whole draft. Validity
 * only decides which error text is shown; an edit is passed on whatever its value.
 */
import type { Host } from '#core/hosts/host.ts';
import { isAddress } from '#core/is-address.ts';
import { isPort } from '#core/is-port.ts';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { FormRows } from '#ui/form/host-form-card.tsx';
import { OptionField } from '#ui/form/option-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { withAddress, withProtocol } from './host-form-draft.ts';
import type { HostForm } from './use-host-form.ts';

interface HostTargetCardsProps {
  form: HostForm;
  /**
   * Decides whether serial is offered. It is separate from draft.protocol: with 'serial' here the
   * choice remains after the draft was switched to SSH, so the user can go back.
   */
  storedProtocol: Host['protocol'] | undefined;
}

/** What is connected to. */
export function HostTargetCards({ form: { draft, change, field }, storedProtocol }: HostTargetCardsProps) {
  const { t } = useTranslation('hosts');
  // The text for a bad port is in the 'tools' namespace, so a second translator is needed.
  const { t: toolText } = useTranslation('tools');
  // Serial has a translated label; the others are the value in capitals, so 'telnet' reads TELNET.
  const protocol = (
    <SegmentedSettingRow
      inline
      label={t('form.protocol')}
      value={draft.protocol}
      onChange={(next) => change(withProtocol(draft, next))}
      options={selectableHostProtocols(storedProtocol).map((value) => ({
        value,
        label: value === 'serial' ? t('form.serial') : value.toUpperCase(),
      }))}
    />
  );
  // Follows the draft and not the stored protocol, so the fields change as soon as the switch
  // does. Data bits and stop bits are strings, '1.5' among them, while the baud rate is asked for
  // as a whole number from 1.
  if (draft.protocol === 'serial') {
    return (
      <>
        <FormRows>
          {protocol}
          <InlineField
            label={t('form.serialPort')}
            required
            value={draft.serialPort}
            onChangeText={(port) => change(withAddress(draft, 'serialPort', port))}
            placeholder={t('form.serialPortPlaceholder')}
          />
          <InlineNumberField
            label={t('form.serialBaudRate')}
            required
            min={1}
            integer
            value={draft.serialBaudRate}
            onValueChange={(serialBaudRate) => change({ serialBaudRate })}
          />
        </FormRows>
        <FormRows>
          <OptionField
            label={t('form.serialDataBits')}
            options={asOptions('5', '6', '7', '8')}
            value={draft.serialDataBits}
            onChange={(serialDataBits) => change({ serialDataBits })}
          />
          <OptionField
            label={t('form.serialParity')}
            options={(['none', 'odd', 'even', 'mark', 'space'] as const).map((value) => ({
              value,
              label: t(`form.serialParityOptions.${value}`),
            }))}
            value={draft.serialParity}
            onChange={(serialParity) => change({ serialParity })}
          />
          <OptionField
            label={t('form.serialStopBits')}
            options={asOptions('1', '1.5', '2')}
            value={draft.serialStopBits}
            onChange={(serialStopBits) => change({ serialStopBits })}
          />
        </FormRows>
      </>
    );
  }
  // SSH and Telnet share this layout. A blank field shows no error, since the trimmed text is
  // tested first; '99999' in the port field is handed to isPort, '  ' is not. The port
  // placeholder, 23 or 22, is only a hint and does not reach the draft.
  return (
    <FormRows>
      {protocol}
      <InlineField
        label={t('form.host')}
        required
        value={draft.address}
        onChangeText={(address) => change(withAddress(draft, 'address', address))}
        error={draft.address.trim() && !isAddress(draft.address) ? t('form.hostInvalid') : undefined}
        placeholder={t('form.hostPlaceholder')}
        inputMode="url"
      />
      <InlineField
        label={t('form.port')}
        required
        {...field('port')}
        error={draft.port.trim() && !isPort(draft.port) ? toolText('portForwarding.invalidPort') : undefined}
        placeholder={draft.protocol === 'telnet' ? '23' : '22'}
        inputMode="numeric"
        selectsOnFocus
      />
    </FormRows>
  );
}

/** Serial hosts come from other devices: none can be made here. */
const selectableHostProtocols = (stored: Host['protocol'] | undefined): Host['protocol'][] =>
  stored === 'serial' ? ['ssh', 'telnet', 'serial'] : ['ssh', 'telnet'];

/**
 * For choices whose value is also their label: asOptions('1', '1.5') gives { value: '1', label:
 * '1' } and { value: '1.5', label: '1.5' }.
 */
const asOptions = (...values: string[]) => values.map((value) => ({ value, label: value }));
