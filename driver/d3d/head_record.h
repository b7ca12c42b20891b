// What Direct3D keeps for a head.
#pragma once

#include "driver/core/containers.h"
#include "driver/d3dbackend/view_tables.h"

struct D3dHeadRecord : DevObject {
  DevMap<DD_DIRECTDRAW_LOCAL*, D3dLocalRecord*> locals;  // owned
  DevVector<CRenamableBuffer*> mappedBuffers;  // with a view in their process
};

D3dLocalRecord* D3dLocalRecordFind(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local);
// Creates the record, or finds it if it is there. Null: there is no memory.
D3dLocalRecord* D3dLocalRecordCreate(CPdev* pdev, DD_DIRECTDRAW_LOCAL* local);
void D3dLocalRecordRemove(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local);

BOOL D3dHandleTablesModuleInit(CPdev* pdev);
void D3dHandleTablesModuleCleanup(CPdev* pdev);
