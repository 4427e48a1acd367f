/** What programs and servers call a password when they ask for one, in the languages that they speak most. */
export const passwordWords =
  /passw|passphrase|kennwort|mot de passe|contraseña|senha|hasł|wachtwoord|heslo|lösenord|parola|парол|密码|密碼|口令|パスワード|비밀번호/i;

/** Beside these they mean one that the user has to think of, or to type once more. In the name of a user or server they don't. */
const newWords =
  /(?<![\p{L}\d.@_-])(?:new|re-?type|neue[mnrs]?|nouveau|nueva|nuova|nova|nowe|nieuwe?|nové|nytt|yeni|нов(?:ый|ого|ое|ую))(?![\p{L}\d.@_-])|重新|新(?:的|しい)?\s*(?:unix\s*)?(?:密|口|パ)|새/iu;

/** Whether a server asks for the password that its user has. */
export const asksForOwnPassword = (question: string): boolean =>
  passwordWords.test(question) && !newWords.test(question);

/** What they call a one-time password. */
export const codeWords =
  /verification code|one.?time|\botp\b|authenticat(or|ion code)|\btoken\b|passcode|two.?factor|\b2fa\b|\bmfa\b|验证码|驗證碼|动态|動態/i;

/** Whether a program waits for a password in this line. Most ask in the language of the server. */
export const asksForPassword = (textBeforeCursor: string): boolean =>
  passwordQuestion.test(textBeforeCursor.slice(-longestQuestion));

const passwordQuestion = new RegExp(`(?:${passwordWords.source})[^:：]*[:：]\\s*$`, 'i');
/** No question is longer, and a line may be as long as the server likes. */
const longestQuestion = 300;
