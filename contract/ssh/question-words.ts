/** What programs and servers call a password when they ask for one, in the languages that they speak most. */
export const passwordWords =
  /passw|passphrase|kennwort|mot de passe|contraseña|senha|парол|密码|密碼|口令|パスワード|비밀번호/i;

/** Stands beside these where the user has to think of a new one, or to type that once more. */
export const newPasswordWords = /\bnew\b|\bre-?type\b|neue|nouveau|nueva|nova|нов|新|새/i;

/** What they call a one-time password. */
export const codeWords =
  /verification code|one.?time|\botp\b|authenticat(or|ion code)|\btoken\b|passcode|two.?factor|\b2fa\b|\bmfa\b|验证码|驗證碼|动态|動態/i;

/** Whether a program waits for a password in this line. Most ask in the language of the server. */
export const asksForPassword = (textBeforeCursor: string): boolean =>
  passwordQuestion.test(textBeforeCursor.slice(-longestQuestion));

const passwordQuestion = new RegExp(`(?:${passwordWords.source})[^:：]*[:：]\\s*$`, 'i');
/** No question is longer, and a line may be as long as the server likes. */
const longestQuestion = 300;
