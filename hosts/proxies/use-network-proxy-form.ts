/*
 * Holds the draft of one proxy and turns it into what the store takes. Opening a stored proxy
 * fills the draft from the list at once, while an effect reads the record for its password; saving
 * waits for that read to end. Closing keeps the draft and just marks it as closed.
 */
import { useEffect, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { isAddress } from '#core/is-address.ts';
import { isPort } from '#core/is-port.ts';
import {
  getNetworkProxy,
  type ListedNetworkProxy,
  type NetworkProxyInput,
  saveNetworkProxy,
} from '#core/network-proxies/network-proxy-store.host.ts';
import { useForm } from '#ui/form/use-form.ts';

interface NetworkProxyDraft {
  isOpen: boolean;
  /** Empty: a new one. */
  storedId: string;
  name: string;
  type: 'http' | 'socks5';
  address: string;
  /**
   * Kept as typed, and made a number by input.
   */
  port: string;
  username: string;
  /** Null: as it is stored. */
  password: string | null;
}

/**
 * Begun as it is, this opens the sheet for a new proxy; the hook starts from a closed copy.
 */
const newProxy: NetworkProxyDraft = {
  isOpen: true,
  storedId: '',
  name: '',
  type: 'http',
  address: '',
  port: '8080',
  username: '',
  password: null,
};

/** The proxy in the sheet. What was entered goes when the sheet opens again. */
export function useNetworkProxyForm() {
  const form = useForm<NetworkProxyDraft>({ ...newProxy, isOpen: false });
  const { draft, opened, begin, setMessage } = form;
  /** Null while it is read. Without a password, it has none or that can't be read: either way it stays so. */
  const [stored, setStored] = useState<Pick<NetworkProxyInput, 'password'> | null>(null);
  const { isOpen, storedId: id } = draft;

  useEffect(() => {
    // Null holds canSave back until the read ends. A new proxy has nothing to read and gets {} at
    // once.
    setStored(id ? null : {});
    if (!isOpen || !id) return;
    // Cleared on cleanup, so a slow answer for one proxy can't land in the sheet of the next.
    let isCurrent = true;
    getNetworkProxy(id).then(
      (proxy) => isCurrent && setStored(proxy ?? {}),
      (error) => {
        if (!isCurrent) return;
        // A failed read still lets the proxy be saved; the message tells of the failure.
        setStored({});
        setMessage(translateError(error));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen, id, setMessage]);

  // A draft with storedId '', port '8080' and password null becomes id undefined, port 8080 and
  // the stored password. A password emptied by hand stays ''.
  const input = ({ isOpen: _, storedId, port, password, ...texts }: NetworkProxyDraft) => ({
    ...texts,
    id: storedId || undefined,
    port: Number(port),
    password: password ?? stored?.password,
  });
  const close = () => begin({ ...draft, isOpen: false });
  return {
    ...form,
    storedPassword: stored?.password ?? '',
    canSave: Boolean(stored && draft.name.trim() && isAddress(draft.address) && isPort(draft.port)),

    open(proxy?: ListedNetworkProxy) {
      if (!proxy) return begin(newProxy);
      const { name, type, address, port, username = '' } = proxy;
      begin({ ...newProxy, storedId: proxy.id, name, type, address, port: String(port), username });
    },
    close,
    // The draft and the opened state pass through the same input, so an untouched password is
    // equal in both. A new proxy has no earlier state: null.
    save: () =>
      form.save((asOpened) => saveNetworkProxy(input(draft), asOpened(id ? input(opened) : null)), close),
  };
}

export type NetworkProxyForm = ReturnType<typeof useNetworkProxyForm>;
