import { useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { getLocalStorageData, setLocalStorageData } from '../../model/page';
import { keepReferralCode } from '../referralCode';
import { storedReferralCode } from '../storedKeys';

/** Keeps the referral code with which the user came, and gives the query text that takes it to the next screen. */
export const useReferral = () => {
  const { search, state } = useLocation();
  const [code, setCode] = useState('');
  const handedOver: string | undefined = state?.ref;

  useEffect(() => {
    if (handedOver) setLocalStorageData(storedReferralCode, handedOver);
    else keepReferralCode(search || location.search);
    setCode(getLocalStorageData(storedReferralCode) ?? '');
  }, [handedOver, search]);

  return { code, query: search || (code && `?ref=${encodeURIComponent(code)}`) };
};
