/** Says where the code went. */
export const CodeSentTo = ({ email }: { email: string }) => (
  <>
    📧 A verification code has been sent to <b>{email}</b>. Please enter it below to verify.
  </>
);
