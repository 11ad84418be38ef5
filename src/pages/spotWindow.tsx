import { createRoot } from 'react-dom/client';
import { SpotWindowApp } from '../dashboard/spotwindow/page';

createRoot(document.getElementById('root')!).render(<SpotWindowApp />);
