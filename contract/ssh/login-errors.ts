/** Why a login has failed, in the words of both halves. */
export const loginMessages = {
  ssh_username_required: 'SSH username is required.',
  ssh_password_required: 'SSH password is required.',
  ssh_private_key_passphrase_required: 'SSH private key passphrase is required.',
  ssh_private_key_passphrase_invalid: 'SSH private key passphrase is invalid.',
  ssh_auth_failed: 'SSH authentication failed.',
  ssh_key_refused: 'The server does not accept the SSH key.',
  /** The server asked something that the one-time password doesn't answer. */
  ssh_keyboard_interactive_required: 'SSH keyboard-interactive authentication is required.',
  ssh_keyboard_interactive_failed: 'SSH keyboard-interactive authentication failed.',
};

export type LoginErrorCode = keyof typeof loginMessages;

export type HostKeyErrorCode = 'ssh_host_key_unknown' | 'ssh_host_key_changed';
