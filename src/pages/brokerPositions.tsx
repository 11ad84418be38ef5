import { positionWindowPage } from '../dashboard/positionswindow/page';

positionWindowPage();
