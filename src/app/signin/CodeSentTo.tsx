import { isSameUser, useCacheEntry } from '../../model/page';
import { unsentCodeKey } from '../../model/user/keys';

/** Says where the code went, or that it did not go out. */
export const CodeSentTo = ({ email }: { email: string }) => {
  const { data: unsentTo } = useCacheEntry(unsentCodeKey);
  if (unsentTo && isSameUser(email, unsentTo)) {
    return (
      <>
        The verification code could not be sent to <b>{email}</b>.
      </>
    );
  }
  return (
    <>
      📧 A verification code has been sent to <b>{email}</b>. Please enter it below to verify.
    </>
  );
};
