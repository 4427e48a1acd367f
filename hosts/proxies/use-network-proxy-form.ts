import { useRef, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { isAddress } from '#core/is-address.ts';
import { isPort } from '#core/is-port.ts';
import {
  getNetworkProxy,
  type ListedNetworkProxy,
  saveNetworkProxy,
} from '#core/network-proxies/network-proxy-store.host.ts';
import { useSaving } from '#ui/library/use-saving.ts';

export interface NetworkProxyFormValues {
  name: string;
  type: 'http' | 'socks5';
  address: string;
  port: string;
  username: string;
  /** Null: as it is stored. */
  password: string | null;
}

const newProxy: NetworkProxyFormValues = {
  name: '',
  type: 'http',
  address: '',
  port: '8080',
  username: '',
  password: '',
};

/** The proxy in the sheet. What was entered goes when the sheet opens again. */
export function useNetworkProxyForm() {
  const [visible, setVisible] = useState(false);
  const [edited, setEdited] = useState<ListedNetworkProxy>();
  const [values, setValues] = useState(newProxy);
  const [storedPassword, setStoredPassword] = useState('');
  const { saving, message, setMessage, save } = useSaving();
  const opening = useRef(0);

  const loadPassword = async (id: string) => {
    const thisOpening = opening.current;
    const isCurrent = () => opening.current === thisOpening;
    try {
      const proxy = await getNetworkProxy(id);
      if (isCurrent()) setStoredPassword(proxy?.password ?? '');
    } catch (error) {
      if (isCurrent()) setMessage(translateError(error));
    }
  };

  return {
    visible,
    isNew: edited === undefined,
    values,
    storedPassword,
    saving,
    message,
    canSave: Boolean(values.name.trim() && isAddress(values.address) && isPort(values.port)),
    change: (change: Partial<NetworkProxyFormValues>) => setValues((now) => ({ ...now, ...change })),

    open(proxy?: ListedNetworkProxy) {
      opening.current++;
      setEdited(proxy);
      setStoredPassword('');
      setMessage(null);
      setValues(
        proxy
          ? {
              name: proxy.name,
              type: proxy.type,
              address: proxy.address,
              port: String(proxy.port),
              username: proxy.username ?? '',
              password: null,
            }
          : newProxy,
      );
      setVisible(true);
      if (proxy) void loadPassword(proxy.id);
    },
    close: () => setVisible(false),
    save: () =>
      save(async () => {
        const { port, password, ...texts } = values;
        await saveNetworkProxy(
          { ...texts, id: edited?.id, port: Number(port), password: password ?? storedPassword },
          edited && { ...edited, username: edited.username ?? '', password: storedPassword },
        );
        setVisible(false);
      }),
  };
}

export type NetworkProxyForm = ReturnType<typeof useNetworkProxyForm>;
