import { mountPayoffWindow } from '../strategies/page';

mountPayoffWindow();
