import type { ReactNode } from 'react';
import { Navigate, Route, Routes } from 'react-router';
import { NotFound } from '../../ui/page';
import { Login } from '../signin/Login';
import { BrokerNotAllowed } from './footer/BrokerNotAllowed';
import { Dashboard, EmailVerify, ForgotPasswordCard, Home, RegisterForm } from './screens';

interface AppRoutesProps {
  /** Empty when nobody is signed in. */
  accessToken: string;
  /** The start has renewed the sessions at the user's brokers. */
  restoredSessions: boolean;
}

export const AppRoutes = ({ accessToken, restoredSessions }: AppRoutesProps) => {
  const signedIn = (screen: ReactNode) => (accessToken ? screen : <Navigate to="/login" replace />);
  const login = accessToken ? <Navigate to={restoredSessions ? '/dashboard' : '/'} replace /> : <Login />;
  return (
    <Routes>
      <Route path="/login" element={login} />
      <Route path="/register" element={<RegisterForm />} />
      <Route path="/not-allowed" element={<BrokerNotAllowed />} />
      <Route path="/forget-password" element={<ForgotPasswordCard />} />
      <Route path="/" element={signedIn(<Home />)} />
      <Route path="/verify" element={signedIn(<EmailVerify />)} />
      <Route path="/dashboard" element={signedIn(<Dashboard />)} />
      <Route path="*" element={<NotFound />} />
    </Routes>
  );
};
